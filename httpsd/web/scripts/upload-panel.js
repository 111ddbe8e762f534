// The list of uploads. Nothing leaves it but by the user's hand.

import { byId, copyTemplate } from "./elements.js";
import { formatCount, formatProgress, formatSize } from "./format.js";
import { start } from "./upload-check.js";
import { cancel, dismiss, findUnfinished, inState, labelOf, queueEvents, uploads }
  from "./upload-queue.js";

const ICONS = {
  waiting: "icon-file", running: "icon-upload", done: "icon-check", failed: "icon-alert",
  cancelled: "icon-close",
};
const STATES_FOR_ACTION = {
  cancel: ["waiting", "running"], retry: ["failed", "cancelled"], dismiss: ["failed", "cancelled"],
};
const ACTIONS = { cancel, dismiss, retry: (upload) => start([upload]) };

const panel = byId("uploads");
const rows = new Map();
let isSummaryDue = false;

function describe({ state, file, sent, note }) {
  if (state === "failed") return `Not uploaded. ${note}`;
  if (state === "cancelled") return `Cancelled. ${note}`;
  if (state === "running" && file) return formatProgress(sent, file.size);
  return `${state === "done" ? "Uploaded" : "Waiting"} · ${file ? formatSize(file.size) : "folder"}`;
}

function addRow(upload) {
  const row = copyTemplate("upload");
  const label = labelOf(upload);
  row.querySelector(".upload-name").textContent = row.querySelector("progress").ariaLabel = label;
  for (const button of row.querySelectorAll("button")) {
    button.ariaLabel = `${button.title} upload of ${label}`;
    button.onclick = () => ACTIONS[button.dataset.action](upload);
  }
  rows.set(upload, row);
  byId("upload-list").append(row);
  return row;
}

function showProgress(upload) {
  const row = rows.get(upload);
  if (!row) return;
  row.querySelector(".upload-note").textContent = describe(upload);
  row.querySelector("progress").value = upload.sent / (upload.file?.size || 1);
}

function showSummary() {
  isSummaryDue = false;
  const count = (state) => inState(state).length;
  const failed = count("failed"), left = findUnfinished().length;
  const parts = [[left, "to go"], [count("done"), "done"], [count("cancelled"), "cancelled"]];
  byId("upload-summary").textContent =
    parts.filter(([number]) => number).map((part) => part.join(" ")).join(", ");
  const alert = failed ? `${formatCount(failed, "upload")} failed` : "";
  if (byId("upload-failures").textContent !== alert) byId("upload-failures").textContent = alert;
  byId("retry-all").hidden = failed < 2;
  byId("cancel-all").hidden = left < 2;
  byId("close-uploads").hidden = left > 0;
  panel.hidden = uploads.size === 0;

  const focused = document.activeElement;
  if (focused === document.body || (panel.contains(focused) && focused.closest("[hidden]"))) {
    byId(panel.hidden ? "folder-name" : "uploads-title").focus({ preventScroll: true });
  }
}

// Once for a thousand changes.
function updateSummary() {
  if (!isSummaryDue) queueMicrotask(showSummary);
  isSummaryDue = true;
}

queueEvents.addEventListener("progress", ({ detail }) => showProgress(detail));
queueEvents.addEventListener("change", ({ detail: upload }) => {
  const row = rows.get(upload) ?? addRow(upload);
  row.dataset.state = upload.state;
  row.className = ICONS[upload.state];
  for (const button of row.querySelectorAll("button")) {
    button.hidden = !STATES_FOR_ACTION[button.dataset.action].includes(upload.state);
  }
  if (upload.state === "failed") byId("upload-list").scrollTop = 0;
  showProgress(upload);
  updateSummary();
});
queueEvents.addEventListener("remove", ({ detail: upload }) => {
  rows.get(upload).remove();
  rows.delete(upload);
  updateSummary();
});

byId("retry-all").addEventListener("click", () => start(inState("failed")));
byId("cancel-all").addEventListener("click", () => findUnfinished().forEach(cancel));
byId("close-uploads").addEventListener("click", () => uploads.forEach(dismiss));

// The focus must not move to a row that the panel covers.
new ResizeObserver(() => {
  document.documentElement.style.setProperty("--covered", `${panel.offsetHeight}px`);
}).observe(panel);
