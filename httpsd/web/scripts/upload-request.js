// Bringing one file, or one empty folder, to the server.

import { findLogin } from "./account.js";
import { isWithin, lastOf, parentOf, toBytes } from "./paths.js";
import { Status, connectionLost, createFolder, readRefusal } from "./server.js";

// By hand, because FormData changes quotes and line ends in a name, and can't send a folder's bytes.
function makeBody(path, file) {
  const boundary = crypto.getRandomValues(new Uint32Array(4)).join("-");
  const head = (parameters) =>
    `--${boundary}\r\nContent-Disposition: form-data; ${parameters}\r\n\r\n`;
  return new Blob([
    head('name="targetdirectory"'), toBytes(parentOf(path)), "\r\n",
    head(`name="upload"; filename*=UTF-8''${lastOf(path)}`), file, `\r\n--${boundary}--\r\n`,
  ], { type: `multipart/form-data; boundary=${boundary}` });
}

// All that the browser says of these is that the request failed.
async function explainBreak(file) {
  try {
    await file.slice(0, 1).arrayBuffer();
  } catch {
    return new Error("The file can’t be read. If it was changed or moved, choose it again.");
  }
  const isLoggedIn = await findLogin().catch(() => true);
  return isLoggedIn ? connectionLost() : readRefusal(Status.unauthorized);
}

// Always whole and in one request: each request that ends well fires the Upload trigger, and
// nothing short of a download could show that what the server holds is this file's beginning.
export function sendFile(path, file, signal, onProgress) {
  return new Promise((resolve, reject) => {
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
    request.open("POST", "/");
    request.send(makeBody(path, file));
  });
}

// With all folders between `base` and it.
export async function sendFolder(path, base) {
  if (isWithin(base, path)) return;
  await sendFolder(parentOf(path), base);
  await createFolder(path).catch((error) => {
    if (error.status !== Status.exists) throw error;
  });
}
