// Open, download, new folder, rename and delete.

import { ask } from "./dialog.js";
import { byId, createElement, isPlainClick } from "./elements.js";
import { entryAt, findNeighbour } from "./entry-table.js";
import { currentFolder, goTo, refresh, visitSignal } from "./folder-view.js";
import { announce, clearProblem, showProblem } from "./notices.js";
import { dataAddress, encodeText, join, nameOf, parentOf } from "./paths.js";
import * as server from "./server.js";

// Withdraws the question when the user goes to another folder: it would seem to be about an entry of
// that one.
const askHere = (question) => ask({ ...question, signal: visitSignal() });

function readName(text) {
  const name = text.trim();  // a phone's keyboard ends each word with a blank
  if (!name) throw new Error("A name can’t be blank.");
  // The server would read these as a path to another folder.
  if (name.includes("/")) throw new Error("A name can’t contain a slash.");
  if (name === "." || name === "..") throw new Error(`“${name}” can’t be a name.`);
  return name;
}

export function download(path) {
  createElement("a", { href: dataAddress(path), download: "" }).click();
  announce(`Downloading “${nameOf(path)}”.`);
}

// Asks the server first, because the browser wouldn't tell why a download is refused.
async function open({ path, name, kind }) {
  try {
    if (kind !== "folder" && await server.isFile(path)) download(path);
    else goTo(path);
  } catch (error) {
    showProblem(`“${name}” can’t be opened.`, error);
  }
}

async function createFolder() {
  const folder = currentFolder();
  let path;
  const answer = await askHere({
    title: "New folder", label: "Name", confirm: "Create",
    act(text) {
      path = join(folder, encodeText(readName(text)));
      return server.createFolder(path);
    },
  });
  if (!answer) return;
  announce(`Created “${nameOf(path)}”.`);
  refresh(path);
}

async function rename(entry) {
  let path = entry.path;
  const answer = await askHere({
    title: `Rename “${entry.name}”`, label: "New name", value: entry.name, confirm: "Rename",
    async act(text) {
      if (text === entry.name) return;
      const name = readName(text);
      await server.rename(entry.path, name);
      path = join(parentOf(entry.path), encodeText(name));
    },
  });
  if (!answer || path === entry.path) return;
  announce(`Renamed to “${nameOf(path)}”.`);
  refresh(path);
}

async function remove(entry) {
  let wasTried = false;
  const what = { folder: "The folder and everything in it", link: "The link", file: "The file" };
  const answer = await askHere({
    title: `Delete “${entry.name}”?`, text: `${what[entry.kind]} will be gone for good.`,
    confirm: "Delete", isDangerous: true,
    act() {
      wasTried = true;
      return server.remove(entry.path);
    },
  });
  if (answer) announce(`Deleted “${entry.name}”.`);
  if (wasTried) refresh((answer ? findNeighbour(entry) : entry)?.path);
}

byId("new-folder").addEventListener("click", createFolder);
byId("entries").addEventListener("click", (event) => {
  const action = { open, rename, remove }[event.target.closest("[data-action]")?.dataset.action];
  if (!action || !isPlainClick(event)) return;
  event.preventDefault();
  if (event.detail > 1) return;  // the second of a double click would hit what the first has shown
  clearProblem();
  action(entryAt(event.target));
});
