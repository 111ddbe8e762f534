// The list of uploads, which stay in it until the user dismisses them.

import { byId, copyTemplate } from "./elements.js";
import { formatCount, formatNumber, formatProgress, formatSize } from "./format.js";
import { start } from "./upload-check.js";
import { cancel, dismiss, findUnfinished, inState, labelOf, queueEvents, uploads }
  from "./upload-queue.js";

// The list shows uploads in this order of their states.
const ICONS = {
  failed: "icon-alert", running: "icon-upload", waiting: "icon-file", cancelled: "icon-close",
  done: "icon-check",
};
const STATES_FOR_ACTION = {
  cancel: ["waiting", "running"], retry: ["failed", "cancelled"], dismiss: ["failed", "cancelled"],
};
const ACTIONS = { cancel, dismiss, retry: (upload) => start([upload]) };

// With thousands of rows, drawing them would take longer than the uploads.
const MOST_ROWS_OF_STATE = 100;

const panel = byId("uploads");
const list = byId("upload-list");
let rows = new Map();  // by upload
let isDue = false;

function describe({ state, file, sent, note }) {
  if (state === "failed") return `Not uploaded. ${note}`;
  if (state === "cancelled") return "Cancelled";
  if (state === "running" && file) return formatProgress(sent, file.size);
  return `${state === "done" ? "Uploaded" : "Waiting"} · ${file ? formatSize(file.size) : "folder"}`;
}

function makeRow(upload) {
  const row = copyTemplate("upload");
  const label = labelOf(upload);
  Object.assign(row.dataset, { state: upload.state, path: upload.path });
  row.className = ICONS[upload.state];
  row.querySelector(".upload-name").textContent = row.querySelector("progress").ariaLabel = label;
  for (const button of row.querySelectorAll("button")) {
    button.hidden = !STATES_FOR_ACTION[button.dataset.action].includes(upload.state);
    button.ariaLabel = `${button.title} upload of ${label}`;
    button.onclick = () => ACTIONS[button.dataset.action](upload);
  }
  return row;
}

function showProgress(upload) {
  const row = rows.get(upload);
  if (!row) return;
  const note = row.querySelector(".upload-note"), text = describe(upload);
  if (note.textContent !== text) note.textContent = text;
  row.querySelector("progress").value = upload.sent / (upload.file?.size || 1);
}

const isCurrent = (row, { state, path }) =>
  row?.dataset.state === state && row.dataset.path === path;

// A row that stays is not touched, and so keeps the focus.
function showRows() {
  const shown = Object.keys(ICONS).flatMap((state) => inState(state).slice(0, MOST_ROWS_OF_STATE));
  const old = rows;
  rows = new Map(shown.map((upload) =>
    [upload, isCurrent(old.get(upload), upload) ? old.get(upload) : makeRow(upload)]));
  for (const [upload, row] of old) if (rows.get(upload) !== row) row.remove();
  let next = list.firstElementChild;
  for (const [upload, row] of rows) {
    if (row === next) {
      next = row.nextElementSibling;
    } else {
      list.insertBefore(row, next);
      if (upload.state === "failed") list.parentElement.scrollTop = 0;
    }
    showProgress(upload);
  }
  const unseen = uploads.size - shown.length;
  byId("upload-more").textContent = unseen ? `and ${formatNumber(unseen)} more` : "";
}

function showSummary() {
  const count = (state) => inState(state).length;
  const failed = count("failed"), left = findUnfinished().length;
  const parts = [[left, "to go"], [count("done"), "done"], [count("cancelled"), "cancelled"]];
  byId("upload-summary").textContent =
    parts.filter(([n]) => n).map(([n, words]) => `${formatNumber(n)} ${words}`).join(", ");
  const alert = failed ? `${formatCount(failed, "upload")} failed` : "";
  if (byId("upload-failures").textContent !== alert) byId("upload-failures").textContent = alert;
  byId("retry-all").hidden = failed < 2;
  byId("cancel-all").hidden = left < 2;
  byId("close-uploads").hidden = left > 0;
  panel.hidden = uploads.size === 0;
}

function show() {
  isDue = false;
  showRows();
  showSummary();
  // If the row that had the focus is gone, the Tab key would begin at the top of the page.
  const focused = document.activeElement;
  if (focused === document.body || (panel.contains(focused) && focused.closest("[hidden]"))) {
    byId(panel.hidden ? "folder-name" : "uploads-title").focus({ preventScroll: true });
  }
}

queueEvents.addEventListener("progress", ({ detail }) => showProgress(detail));
queueEvents.addEventListener("change", () => {
  if (!isDue) queueMicrotask(show);  // once for a thousand changes
  isDue = true;
});

byId("retry-all").addEventListener("click", () => start(inState("failed")));
byId("cancel-all").addEventListener("click", () => findUnfinished().forEach(cancel));
byId("close-uploads").addEventListener("click", () => uploads.forEach(dismiss));

// Tells the styles how much the panel covers, so that the focused row is never hidden behind it.
new ResizeObserver(() => {
  document.documentElement.style.setProperty("--covered", `${panel.offsetHeight}px`);
}).observe(panel);
