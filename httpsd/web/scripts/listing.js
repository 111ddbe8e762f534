// Reads folders. An entry is {path, name, kind, size, modified, isRoot}; its kind is "folder",
// "link" or "file", and an unknown number is NaN. The user can't rename or delete an entry that has
// `isRoot`.

import { dataAddress, encodeText, fromAddress, join, nameOf } from "./paths.js";
import { ServerError, Status, connectionLost, holdsFile, parseXml, readText, readValue, request }
  from "./server.js";

const KINDS = { directory: "folder", link: "link" };

const makeEntry = (path, kind, size, modified) =>
  ({ path, name: nameOf(path), kind, size: kind === "file" ? Number(size) : NaN, modified });

function parseWhole(text) {
  const xml = parseXml(text);
  // The server writes valid XML, so the text has been cut short.
  if (xml.querySelector("parsererror")) throw connectionLost();
  return xml;
}

function readListing(folder, text) {
  const xml = parseWhole(text), isRoot = xml.documentElement.hasAttribute("roots");
  return [...xml.querySelectorAll("entry")]
    .filter((entry) => entry.getAttribute("name") !== "..")
    .map((entry) => ({ isRoot, ...makeEntry(
      join(folder, encodeText(entry.getAttribute("name"))),
      KINDS[entry.getAttribute("type")] ?? "file",
      entry.querySelector("size")?.getAttribute("infile") ?? NaN,
      (entry.querySelector("time")?.getAttribute("modified") ?? NaN) * 1000) }));
}

// Reads the folder by WebDAV, whose listing has the bytes of each name.
async function readProperties(folder, signal) {
  const response = await request(folder, { method: "PROPFIND", headers: { Depth: "1" }, signal });
  return [...parseWhole(await readText(response)).querySelectorAll("response")]
    .map((entry) => makeEntry(
      fromAddress(new URL(readValue(entry, "href"), location.href).pathname),
      entry.querySelector("collection") ? "folder" : "file",
      readValue(entry, "getcontentlength"),
      Date.parse(readValue(entry, "getlastmodified"))))
    .filter((entry) => entry.path !== folder);
}

export async function listFolder(folder, signal) {
  const response = await request(dataAddress(folder), { signal }).catch((error) => {
    // A customer's folder can have another name for the staff, who may send a link to it.
    if (error.status === Status.notFound) {
      error.message = "The file or folder was moved or deleted, or the address is another user’s.";
    }
    throw error;
  });
  if (holdsFile(response)) {
    await response.body.cancel();
    throw new ServerError(Status.notFound, "This is a file, not a folder.");
  }
  const text = await readText(response);
  // The server writes this character for those that XML can't hold.
  return text.includes("\uFFFD") ? readProperties(folder, signal) : readListing(folder, text);
}
