// Paths are always percent-encoded, because a name on the server is bytes and need not be text.
// Only ROOT has a slash at its end.

export const ROOT = "/";

const encodeByte = (byte) => "%" + byte.toString(16).toUpperCase().padStart(2, "0");

function encodeBytes(bytes) {
  return Array.from(bytes, (byte) => String.fromCharCode(byte)).join("")
    .replace(/[^\w.~-]/g, (ch) => encodeByte(ch.charCodeAt(0)));
}

export const encodeText = (text) => encodeBytes(new TextEncoder().encode(text));

export function toBytes(encoded) {
  const bytes = encoded.replace(/%([0-9a-f]{2})/gi, (_, hex) => String.fromCharCode(parseInt(hex, 16)));
  return Uint8Array.from(bytes, (ch) => ch.charCodeAt(0));
}

const split = (path) => path.split("/").filter(Boolean);
export const join = (folder, name) => (folder === ROOT ? "" : folder) + "/" + name;
export const parentOf = (path) => path.slice(0, path.lastIndexOf("/")) || ROOT;
export const lastOf = (path) => path.slice(path.lastIndexOf("/") + 1);
export const isWithin = (path, folder) => join(path, "").startsWith(join(folder, ""));

export const fromText = (text) => ROOT + split(text).map(encodeText).join("/");
export const fromAddress = (address) =>
  ROOT + split(address).map((name) => encodeBytes(toBytes(name))).join("/");

// Makes "image (2).jpg" of "image.jpg".
export const addNumber = (path, number) =>
  path.replace(/([^/])(\.[^./]*)?$/, `$1${encodeText(` (${number})`)}$2`);

export const folderAddress = (path) => join(path, "");
// Without the query, a browser gets this page for a folder, and for a path that can't be opened.
export const dataAddress = (path) => `${path}?data`;

const decoder = new TextDecoder("utf-8", { ignoreBOM: true });
export const toText = (encoded) => decoder.decode(toBytes(encoded));
export const nameOf = (path) => toText(lastOf(path));
