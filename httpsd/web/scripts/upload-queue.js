// Uploads, one after the other. An upload is
// {base, path, file, ifTaken, sizeThere, state, sent, note}: `base` is the folder that it was dropped
// on, and an empty folder has no `file`. If its name is taken, it shall "fail", "replace" that file,
// or "number" itself. Its state is "waiting", "running", "done", "failed" or "cancelled".

import { awaitLogin } from "./account.js";
import { addNumber, join, toLabel } from "./paths.js";
import { ServerError, Status, serverEvents } from "./server.js";
import { sendFile, sendFolder } from "./upload-request.js";
import { exists, findKind, forgetListings } from "./upload-targets.js";

const PART_REMAINS = "A part of the file may be on the server.";
// What a small file costs at most that is sent in vain, where a listing of its folder may cost more.
const SMALL_SIZE = 1 << 20;
// So the server answers before it opens the file, or when another upload has it by now. A full disk
// keeps a part.
const STATUSES_WITHOUT_PART =
  [Status.forbidden, Status.notFound, Status.conflict, Status.conditionNotMet];

export const uploads = new Set();
// "progress", with the upload as its detail, "change" and "idle".
export const queueEvents = new EventTarget();
let running = null;

const tell = (type, detail) => queueEvents.dispatchEvent(new CustomEvent(type, { detail }));

export const labelOf = ({ base, path }) => toLabel(path.slice(join(base, "").length));
export const inState = (...states) => [...uploads].filter(({ state }) => states.includes(state));
export const findUnfinished = () => inState("waiting", "running");

function setState(upload, state, note = "") {
  Object.assign(upload, { state, note });
  tell("change");
}

// The question was asked when the file was chosen, which may be hours ago. The server looks again, but
// the browser may send much before it hears the answer.
async function checkTarget(upload, signal) {
  const { path, file, ifTaken } = upload;
  if (ifTaken === "replace" || (ifTaken === "fail" && file.size <= SMALL_SIZE)) return;
  if (await exists(path, signal)) throw new ServerError(Status.conditionNotMet);
}

async function describeRival(upload) {
  forgetListings();
  const kind = await findKind(upload).catch(() => "file");
  return kind === "folder" ? "A folder has this name."
    : "A file of this name has appeared meanwhile.";
}

async function sendChecked(upload, signal) {
  await checkTarget(upload, signal);
  await sendFile(upload, signal, (sent) => {
    upload.sent = sent;
    tell("progress", upload);
  });
}

// Only the server knows which name is free at the moment, so each is tried.
async function sendNumbered(upload, signal) {
  const { path } = upload;
  for (let number = 2; ; ++number) {
    try {
      return await sendChecked(upload, signal);
    } catch (error) {
      if (error.status !== Status.conditionNotMet) throw error;
    }
    Object.assign(upload, { path: addNumber(path, number), sent: 0 });
    tell("change");
  }
}

async function send(upload, signal) {
  setState(upload, "running");
  try {
    if (!upload.file) await sendFolder(upload);
    else await (upload.ifTaken === "number" ? sendNumbered : sendChecked)(upload, signal);
    setState(upload, "done");
  } catch (error) {
    if (error.endsLogin || STATUSES_WITHOUT_PART.includes(error.status)) upload.sent = 0;
    if (error.status === Status.conditionNotMet) error.message = await describeRival(upload);
    if (signal.aborted) setState(upload, "cancelled");
    else setState(upload, "failed", error.message);
    if (upload.sent) lookForPart(upload);
    // What waits would fail as well, though the break may be short.
    if (error.isUnreachable && !signal.aborted) await awaitLogin();
  }
}

// What was sent may have got lost on the way. Meanwhile the next upload goes on.
async function lookForPart(upload) {
  const { state, note } = upload;
  forgetListings();
  const mayRemain = await findKind(upload).catch(() => true);
  if (upload.state !== state) return;
  if (mayRemain) setState(upload, state, `${note} ${PART_REMAINS}`);
  else upload.sent = 0;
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
  for (const upload of list) {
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

// Another user may log in next.
serverEvents.addEventListener("login-ended", ({ detail }) => fail(inState("waiting"), detail));
