// Sends uploads one after the other. An upload is
// {base, path, file, replaces, needsOtherName, state, sent, note}:
// - `base`: the folder that was open when the user added it
// - `file`: an empty folder has none
// - `replaces`: whether it may replace a file that has its name
// - `needsOtherName`: whether its name is known to be taken on the server: it then gets another one
// - `state`: "waiting", "running", "done", "failed" or "cancelled"

import { findLoginWhenReachable } from "./account.js";
import { join, toText } from "./paths.js";
import { serverEvents } from "./server.js";
import { send } from "./upload-request.js";

export const uploads = new Set();
// Sends "progress", with the upload as its detail, "change" and "idle".
export const queueEvents = new EventTarget();
let running = null;

const tell = (type, detail) => queueEvents.dispatchEvent(new CustomEvent(type, { detail }));

export const labelOf = ({ base, path }) => toText(path.slice(join(base, "").length));
export const inState = (...states) => [...uploads].filter(({ state }) => states.includes(state));
export const findUnfinished = () => inState("waiting", "running");

function setState(upload, state, note = "") {
  Object.assign(upload, { state, note });
  tell("change");
}

async function run(upload, signal) {
  setState(upload, "running");
  try {
    await send(upload, signal, (changes) => {
      Object.assign(upload, changes);
      tell(changes.path ? "change" : "progress", upload);
    });
    setState(upload, "done");
  } catch (error) {
    if (signal.aborted) setState(upload, "cancelled");
    else setState(upload, "failed", error.message);
    // Waits until the server is back: otherwise the other uploads would fail as well.
    if (error.isUnreachable && !signal.aborted) await findLoginWhenReachable();
  }
}

async function work() {
  if (running) return;
  for (let next; (next = inState("waiting")[0]);) {
    running = new AbortController();
    await run(next, running.signal);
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
  for (const upload of list) {
    // The user has clicked "Retry" twice.
    if (upload.state === "waiting" || upload.state === "running") continue;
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
  tell("change");
}

// When the log-in ends, the waiting uploads fail, because another user may log in next.
serverEvents.addEventListener("login-ended", ({ detail }) => fail(inState("waiting"), detail));
