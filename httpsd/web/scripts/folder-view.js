// The folder that the address names: the path to it, and its entries or why there are none.

import { byId, createElement, isPlainClick } from "./elements.js";
import { entryAt, focusEntry, showEntries } from "./entry-table.js";
import { formatCount } from "./format.js";
import { listFolder } from "./listing.js";
import { clearProblem } from "./notices.js";
import { ROOT, folderAddress, fromAddress, isWithin, nameOf, parentOf } from "./paths.js";
import { Status } from "./server.js";

const STATES = {
  loading: { icon: "spinner", title: "Loading…" },
  empty: { icon: "icon-folder", title: "This folder is empty" },
  refused: { icon: "icon-lock", title: "You may not look into this folder" },
  missing: { icon: "icon-alert", title: "There is nothing at this address" },
  failed: { icon: "icon-alert", title: "This folder could not be read" },
};
const STATE_OF_STATUS = { [Status.forbidden]: "refused", [Status.notFound]: "missing" };

const view = byId("folder");
let top = ROOT;  // the topmost folder that the user may see
let loading = new AbortController();
let visit = new AbortController();

export const currentFolder = () => fromAddress(location.pathname);
// Aborted when another folder is shown, or none.
export const visitSignal = () => visit.signal;
export const takesFiles = () => !view.hidden && view.dataset.state !== "roots";
const titleOf = (path) => (path === top || path === ROOT ? "Files" : nameOf(path));

function showPath(folder) {
  const steps = [];
  for (let path = folder; path !== top;) {
    path = isWithin(path, top) ? parentOf(path) : top;
    const step = createElement("li");
    step.append(createElement("a", { href: folderAddress(path), textContent: titleOf(path) }));
    steps.unshift(step);
  }
  byId("path").replaceChildren(...steps);
  byId("folder-name").textContent = titleOf(folder);
  document.title = `${titleOf(folder)} – Tervox`;
}

function showState(state, text = "", entries = []) {
  view.dataset.state = state;
  showEntries(entries);
  byId("state-icon").className = STATES[state]?.icon ?? "";
  byId("state-title").textContent = STATES[state]?.title ?? "";
  byId("state-text").textContent = text;
  byId("count").textContent = entries.length ? formatCount(entries.length, "item") : "";
}

// Reads the folder again, scrolls to `scrolled` pixels from the top, and puts the focus on the entry
// at `focusPath`. Both may be left out.
export async function refresh(focusPath, scrolled) {
  if (view.hidden) return;
  loading.abort();
  const { signal } = (loading = new AbortController());
  try {
    const entries = await listFolder(currentFolder(), signal);
    if (signal.aborted) return;
    if (entries.length) showState(entries[0].isRoot ? "roots" : "listed", "", entries);
    else showState("empty", "Upload files, or drop them here.");
  } catch (error) {
    if (signal.aborted) return;
    showState(STATE_OF_STATUS[error.status] ?? "failed", error.message);
  }
  if (scrolled) scrollTo(0, scrolled);
  if (focusPath) focusEntry(focusPath, "open", { preventScroll: Boolean(scrolled) });
  if (document.activeElement === document.body) byId("folder-name").focus({ preventScroll: true });
}

function endVisit() {
  visit.abort();
  visit = new AbortController();
  loading.abort();
  clearProblem();
  showState("loading");
}

function load() {
  if (view.hidden) return;
  const { focusPath, scrolled } = history.state ?? {};
  endVisit();
  showPath(currentFolder());
  byId("folder-name").focus();
  return refresh(focusPath, scrolled);
}

// Remembers the place in the list for the Back button. The browser can't do that by itself, because
// the list comes too late.
function keepPlace(focusPath) {
  if (!view.hidden) history.replaceState({ focusPath, scrolled: scrollY }, "");
}

// Returns the path of the entry of `folder` that leads to `path`, if `path` lies below `folder`.
function findStep(path, folder) {
  if (path === folder || !isWithin(path, folder)) return undefined;
  return parentOf(path) === folder ? path : findStep(parentOf(path), folder);
}

export function goTo(folder) {
  const focusPath = findStep(currentFolder(), folder);
  keepPlace(folder);
  history.pushState({ focusPath }, "", folderAddress(folder));
  load();
}

export function openFolderView(folder, topFolder) {
  top = topFolder;
  view.hidden = false;
  history.replaceState(history.state ?? {}, "", folderAddress(folder));
  return load();
}

// Also removes the list from the page, so that the next user of this browser can't see it.
export function closeFolderView() {
  endVisit();
  view.hidden = true;
}

addEventListener("popstate", load);
addEventListener("beforeunload", () => keepPlace(entryAt(document.activeElement)?.path));
byId("state-retry").addEventListener("click", load);
byId("path").addEventListener("click", (event) => {
  const link = event.target.closest("a[href]");
  if (!link || !isPlainClick(event)) return;
  event.preventDefault();
  goTo(fromAddress(link.pathname));
});
