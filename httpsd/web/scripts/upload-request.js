// Sends one upload to the server: a file, or an empty folder.

import { addNumber, lastOf, parentOf, toBytes } from "./paths.js";
import { Status, connectionLost, createFolder, isFile, readRefusal, request } from "./server.js";

// Doesn't use FormData, which changes quotes and line ends in a name, and can't send the name of a
// folder if it isn't valid UTF-8.
function makeBody({ path, file }) {
  const boundary = crypto.getRandomValues(new Uint32Array(4)).join("-");
  const head = (parameters) =>
    `--${boundary}\r\nContent-Disposition: form-data; ${parameters}\r\n\r\n`;
  return new Blob([
    head('name="targetdirectory"'), toBytes(parentOf(path)), "\r\n",
    head(`name="upload"; filename*=UTF-8''${lastOf(path)}`), file, `\r\n--${boundary}--\r\n`,
  ], { type: `multipart/form-data; boundary=${boundary}` });
}

// Whether the browser can still read the file. It can't if the file has changed or gone since it
// was chosen, and some browsers would then never end the upload. If the file has become shorter,
// some return no last byte.
const canRead = (file) => file.slice(-1).arrayBuffer()
  .then(({ byteLength }) => byteLength === Math.min(file.size, 1), () => false);

function postFile(upload, signal, update) {
  const { file, replaces } = upload;
  return new Promise((resolve, reject) => {
    if (signal.aborted) throw connectionLost();
    const post = new XMLHttpRequest();  // fetch tells no progress
    post.upload.onprogress = ({ loaded }) => update({ sent: Math.min(loaded, file.size) });
    post.onload = () => {
      const { status, responseText } = post;
      if (status === 200) resolve();
      else reject(readRefusal(status, post.getResponseHeader("Content-Type"), responseText));
    };
    post.onerror = post.onabort = () => reject(connectionLost());
    signal.addEventListener("abort", () => post.abort());
    post.open("POST", location.origin);
    if (!replaces) post.setRequestHeader("If-None-Match", "*");
    post.send(makeBody(upload));
  });
}

// Works also in a folder to which the user may upload, but which the user can't read.
async function exists(path, signal) {
  try {
    await request(path, { method: "PROPFIND", headers: { Depth: "0" }, signal });
  } catch (error) {
    if (error.isRefusal) return false;
    throw error;
  }
  return true;
}

// An upload whose name is taken replaces the file only if the user has agreed. If not, it gets a
// number.
async function sendFile(upload, signal, update) {
  if (!await canRead(upload.file)) {
    throw new Error("The file can’t be read. If it was changed or moved, choose it again.");
  }
  const { path } = upload;
  for (let number = 2; ; ++number) {
    if (!upload.needsOtherName) {
      try {
        return await postFile(upload, signal, update);
      } catch (error) {
        if (error.status !== Status.conditionNotMet) throw error;
      }
    }
    const next = addNumber(path, number);
    update({ path: next, needsOtherName: await exists(next, signal), sent: 0 });
  }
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

// `update` must store in `upload` what changes on the way, such as its path.
export const send = (upload, signal, update) =>
  upload.file ? sendFile(upload, signal, update) : sendFolder(upload.path);
