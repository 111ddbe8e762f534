// Bringing one upload to the server: a file, or an empty folder.

import { findLogin } from "./account.js";
import { addNumber, lastOf, parentOf, toBytes } from "./paths.js";
import {
  ServerError, Status, connectionLost, createFolder, isFile, readRefusal, reportEndedLogin,
} from "./server.js";
import { exists, findKind, forgetListings } from "./upload-targets.js";

// A file up to this size is sent without a look whether its name is still free: a look costs as
// much.
const SMALL_SIZE = 1 << 20;

// By hand, because FormData changes quotes and line ends in a name, and can't send a folder's bytes.
function makeBody({ path, file }) {
  const boundary = crypto.getRandomValues(new Uint32Array(4)).join("-");
  const head = (parameters) =>
    `--${boundary}\r\nContent-Disposition: form-data; ${parameters}\r\n\r\n`;
  return new Blob([
    head('name="targetdirectory"'), toBytes(parentOf(path)), "\r\n",
    head(`name="upload"; filename*=UTF-8''${lastOf(path)}`), file, `\r\n--${boundary}--\r\n`,
  ], { type: `multipart/form-data; boundary=${boundary}` });
}

// A browser won't read a file that has changed or gone since it was chosen. Of one that has got
// shorter, some give no last byte.
async function findReadError(file) {
  try {
    const { byteLength } = await file.slice(-1).arrayBuffer();
    return byteLength < Math.min(file.size, 1) ? new Error() : null;
  } catch (error) {
    return error;
  }
}

const unreadable = () =>
  new Error("The file can’t be read. If it was changed or moved, choose it again.");

// The browser only says that the request has failed.
async function explainBreak(file) {
  if (await findReadError(file)) return unreadable();
  const isLoggedIn = await findLogin().catch(() => true);
  return isLoggedIn ? connectionLost() : reportEndedLogin();
}

function postFile(upload, signal, update) {
  const { file, ifTaken } = upload;
  return new Promise((resolve, reject) => {
    if (signal.aborted) throw connectionLost();
    const request = new XMLHttpRequest();  // fetch tells no progress
    request.upload.onprogress = ({ loaded }) => update({ sent: Math.min(loaded, file.size) });
    request.onload = () => {
      const { status, responseText } = request;
      if (status === 200) resolve();
      else reject(readRefusal(status, request.getResponseHeader("Content-Type"), responseText));
    };
    request.onerror = () => explainBreak(file).then(reject);
    request.onabort = () => reject(connectionLost());
    signal.addEventListener("abort", () => request.abort());
    request.open("POST", location.origin);
    if (ifTaken !== "replace") request.setRequestHeader("If-None-Match", "*");
    request.send(makeBody(upload));
  });
}

// Always whole and in one request: each request that ends well fires the Upload trigger, and
// nothing short of a download could show that what the server holds is this file's beginning.
async function sendFile(upload, signal, update) {
  if (await findReadError(upload.file)) throw unreadable();  // some would wait for ever
  await postFile(upload, signal, update);
  // The browser looks only before it begins, and would send half the old and half the new.
  if ((await findReadError(upload.file))?.name === "NotReadableError") {
    throw new Error("The file was changed on the way. Choose it again.");
  }
}

// The user was asked when he chose the file, which may be hours ago. The server looks again, but
// the browser may send much before it hears the answer.
async function sendChecked(upload, signal, update) {
  const { path, file, ifTaken } = upload;
  const isLeftToServer = ifTaken === "replace" || (ifTaken === "fail" && file.size <= SMALL_SIZE);
  if (!isLeftToServer && await exists(path, signal)) throw new ServerError(Status.conditionNotMet);
  await sendFile(upload, signal, update);
}

// Only the server knows which name is free at the moment, so each is tried.
async function sendNumbered(upload, signal, update) {
  const { path } = upload;
  for (let number = 2; ; ++number) {
    try {
      return await sendChecked(upload, signal, update);
    } catch (error) {
      if (error.status !== Status.conditionNotMet) throw error;
    }
    update({ path: addNumber(path, number), sent: 0 });
  }
}

async function describeRival(upload) {
  forgetListings();
  const kind = await findKind(upload).catch(() => "file");
  return kind === "folder" ? "A folder has this name."
    : "A file of this name has appeared meanwhile.";
}

async function sendFolder(path) {
  try {
    await createFolder(path);
  } catch (error) {
    if (error.status === Status.conflict) {  // the folder above is missing, too
      await sendFolder(parentOf(path));
      return sendFolder(path);
    }
    if (error.status !== Status.exists || await isFile(path).catch(() => false)) throw error;
  }
}

// `update` is told what changes on the way: how much was `sent`, and the `path`.
export async function send(upload, signal, update) {
  try {
    if (!upload.file) await sendFolder(upload.path);
    else await (upload.ifTaken === "number" ? sendNumbered : sendChecked)(upload, signal, update);
  } catch (error) {
    if (error.status === Status.conditionNotMet) error.message = await describeRival(upload);
    throw error;
  }
}
