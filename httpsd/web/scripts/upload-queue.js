// Uploads, one after the other. An upload is {base, path, file, state, sent, note}: `base` is the
// folder that it was dropped on, and an empty folder has no `file`. Its state is "waiting",
// "running", "done", "failed" or "cancelled".

import { join, toText } from "./paths.js";
import { sendFile, sendFolder } from "./upload-request.js";

const PART_REMAINS = "A part of the file may be on the server.";

export const uploads = new Set();
// "change", "progress" and "remove" have the upload as their detail; "idle" has none.
export const queueEvents = new EventTarget();
let running = null;

const tell = (type, detail) => queueEvents.dispatchEvent(new CustomEvent(type, { detail }));

export const labelOf = ({ base, path }) => toText(path.slice(join(base, "").length));
export const inState = (...states) => [...uploads].filter(({ state }) => states.includes(state));
export const findUnfinished = () => inState("waiting", "running");

function setState(upload, state, note = "") {
  Object.assign(upload, { state, note });
  if (uploads.has(upload)) tell("change", upload);
}

async function send(upload, signal) {
  setState(upload, "running");
  try {
    if (!upload.file) await sendFolder(upload.path, upload.base);
    else await sendFile(upload.path, upload.file, signal, (sent) => {
      upload.sent = sent;
      tell("progress", upload);
    });
    setState(upload, "done");
  } catch (error) {
    const remains = upload.sent && !error.status ? PART_REMAINS : "";
    if (signal.aborted) setState(upload, "cancelled", remains);
    else setState(upload, "failed", `${error.message} ${remains}`);
    // They must not go on by themselves for whoever logs in next.
    if (error.endsLogin) fail(inState("waiting"), error);
  }
}

async function work() {
  if (running) return;
  for (let next; (next = inState("waiting")[0]);) {
    running = new AbortController();
    await send(next, running.signal);
  }
  running = null;
  tell("idle");
}

export function fail(list, error) {
  for (const upload of list) {
    uploads.add(upload);
    setState(upload, "failed", error.message);
  }
}

export function enqueue(list) {
  if (list.length === 0) return;
  for (const upload of list.filter(({ state }) => state !== "running")) {
    uploads.add(upload);
    upload.sent = 0;
    setState(upload, "waiting");
  }
  work();
}

export function cancel(upload) {
  if (upload.state === "running") running.abort();
  else if (upload.state === "waiting") setState(upload, "cancelled");
}

export function dismiss(upload) {
  cancel(upload);
  uploads.delete(upload);
  tell("remove", upload);
}
