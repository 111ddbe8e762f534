// Bringing one file, or one empty folder, to the server.

import { findLogin } from "./account.js";
import { lastOf, parentOf, toBytes } from "./paths.js";
import { Status, connectionLost, createFolder, isFile, readRefusal, reportEndedLogin }
  from "./server.js";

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

// All that the browser says of these is that the request failed.
async function explainBreak(file) {
  if (await findReadError(file)) return unreadable();
  const isLoggedIn = await findLogin().catch(() => true);
  return isLoggedIn ? connectionLost() : reportEndedLogin();
}

function postFile(upload, signal, onProgress) {
  const { file, ifTaken } = upload;
  return new Promise((resolve, reject) => {
    if (signal.aborted) throw connectionLost();
    const request = new XMLHttpRequest();  // fetch tells no progress
    request.upload.onprogress = ({ loaded }) => onProgress(Math.min(loaded, file.size));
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
export async function sendFile(upload, signal, onProgress) {
  if (await findReadError(upload.file)) throw unreadable();  // some would wait for ever
  await postFile(upload, signal, onProgress);
  // The browser looks only before it begins, and would send half the old and half the new.
  if ((await findReadError(upload.file))?.name === "NotReadableError") {
    throw new Error("The file was changed on the way. Choose it again.");
  }
}

export async function sendFolder({ path }) {
  try {
    await createFolder(path);
  } catch (error) {
    if (error.status === Status.conflict) {  // the one above is missing, too
      await sendFolder({ path: parentOf(path) });
      return sendFolder({ path });
    }
    if (error.status !== Status.exists || await isFile(path).catch(() => false)) throw error;
  }
}
