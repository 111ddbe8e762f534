// Where uploads come from: the two buttons, and what is dropped on the page.

import { byId } from "./elements.js";
import { currentFolder, takesFiles } from "./folder-view.js";
import { showProblem } from "./notices.js";
import { fromText, join } from "./paths.js";
import { start } from "./upload-check.js";
import { inState } from "./upload-queue.js";

let preparing = 0;

// Macs write "ü" as a "u" and two dots. Other systems would show two files of one name.
// The slice drops the "/" that fromText puts first.
const placeIn = (folder, path) => join(folder, fromText(path.normalize()).slice(1));

// `gather` gets the path of the open folder, and returns the files with their new full paths.
async function upload(gather) {
  const base = currentFolder();
  ++preparing;
  try {
    await start((await gather(base)).map((each) => ({ ...each, base, sent: 0 })));
  } catch (error) {
    showProblem("Nothing was uploaded.", error);
  }
  --preparing;
}

async function readChildren(folder) {
  const reader = folder.createReader();
  const children = [];
  for (;;) {
    const batch = await new Promise((resolve, reject) => reader.readEntries(resolve,
      () => reject(new Error(`The folder “${folder.name}” can’t be read.`))));
    if (batch.length === 0) return children;
    children.push(...batch);
  }
}

async function walk(entry, folder) {
  const path = placeIn(folder, entry.name);
  if (entry instanceof File) return [{ path, file: entry }];
  if (entry.isFile) {
    return [{ path, file: await new Promise((resolve, reject) => entry.file(resolve, reject)) }];
  }
  const children = await readChildren(entry);
  return children.length ? walkAll(children, path) : [{ path }];
}

const walkAll = async (entries, folder) =>
  (await Promise.all(entries.map((entry) => walk(entry, folder)))).flat();

for (const kind of ["files", "folder"]) {
  const input = byId(`choose-${kind}`);
  byId(`upload-${kind}`).addEventListener("click", () => input.click());
  input.addEventListener("change", () => {
    const files = [...input.files];
    input.value = "";
    upload((base) => files.map((file) =>
      ({ file, path: placeIn(base, file.webkitRelativePath || file.name) })));
  });
}

const hasFiles = (event) => event.dataTransfer.types.includes("Files");
const mayDrop = () => takesFiles() && !byId("dialog").open;

// Without this, the browser would show the file in place of this page.
function onDrag(event) {
  if (!hasFiles(event)) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = mayDrop() ? "copy" : "none";
  byId("drop-hint").textContent = `Drop to upload to “${byId("folder-name").textContent}”`;
  byId("drop-hint").hidden = !mayDrop();
}

addEventListener("dragenter", onDrag);
addEventListener("dragover", onDrag);
byId("drop-hint").addEventListener("dragleave", () => (byId("drop-hint").hidden = true));
addEventListener("drop", (event) => {
  if (!hasFiles(event)) return;
  event.preventDefault();
  byId("drop-hint").hidden = true;
  const entries = [...event.dataTransfer.items].filter(({ kind }) => kind === "file")
    .map((item) => item.webkitGetAsEntry() ?? item.getAsFile());
  if (mayDrop()) upload((base) => walkAll(entries, base));
});

addEventListener("beforeunload", (event) => {
  if (preparing || inState("waiting", "running", "failed").length) event.preventDefault();
});
