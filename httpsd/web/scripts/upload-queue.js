// Uploads, one after the other. An upload is
// {user, base, path, file, ifTaken, sizeThere, reached, state, sent, note}: `user` has chosen it,
// `base` is the folder that it was dropped on, and an empty folder has no `file`. If its name is
// taken, it shall "fail", "replace" that file, or "number" itself. `reached` are the folders below
// `base` in which something has arrived that was sent along with it. Its state is "waiting",
// "running", "done", "failed" or "cancelled".

import { awaitLogin } from "./account.js";
import { showProblem } from "./notices.js";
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
let hold;
let user;

const tell = (type, detail) => queueEvents.dispatchEvent(new CustomEvent(type, { detail }));

export const labelOf = ({ base, path }) => toLabel(path.slice(join(base, "").length));
export const inState = (...states) => [...uploads].filter(({ state }) => states.includes(state));
// Also one of the user before, which the list doesn't show.
export const isSending = () => running !== null;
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
      // By now another user may have logged in, in whose folder it would land.
      if (error.status !== Status.conditionNotMet || !uploads.has(upload)) throw error;
    }
    Object.assign(upload, { path: addNumber(path, number), sent: 0 });
    tell("change");
  }
}

async function send(upload, signal) {
  await hold;
  if (upload.state !== "waiting") return;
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
    if (!signal.aborted && !uploads.has(upload)) {
      showProblem("An upload of the user before didn’t reach the server.", error);
    }
    if (upload.sent && uploads.has(upload)) lookForPart(upload);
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

export const currentUser = () => user;
// Until `event` has happened, no further one begins.
export const holdUploads = (event) => (hold = event);

// They wait for his next log-in. Another user would send them to a folder of his own, but what is
// on its way still arrives. Answers how many of somebody else's never will.
export function keepUploadsOf(name) {
  user = name;
  const others = [...uploads].filter((upload) => !isOwn(upload));
  const isOnItsWay = ({ state, sent }) => state === "running" && sent > 0;
  const missing = others.filter((upload) =>
    ["waiting", "running", "failed"].includes(upload.state) && !isOnItsWay(upload));
  for (const upload of others) {
    if (isOnItsWay(upload)) uploads.delete(upload);
    else dismiss(upload);
  }
  tell("change");
  return missing.length;
}

// Of a user who has left, some may still have been on their way here.
const isOwn = (upload) => upload.user === user;

export function fail(list, error) {
  for (const upload of list.filter(isOwn)) {
    uploads.add(upload);
    setState(upload, "failed", error.message);
  }
}

export function enqueue(list) {
  if (list.length === 0) return;
  const reached = new Set();
  for (const upload of list.filter(isOwn)) {
    uploads.add(upload);
    Object.assign(upload, { reached, sent: 0 });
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

// They must not go on by themselves for whoever logs in next.
serverEvents.addEventListener("login-ended", ({ detail }) => fail(inState("waiting"), detail));
// The browser may bring the page back as it was, when other pages have sent newer versions.
addEventListener("pagehide", () => fail(inState("waiting"), new Error("You had left this page.")));
