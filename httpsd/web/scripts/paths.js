// A path is always held percent-encoded, and without a slash at its end: a name on the server is
// bytes, and need not be text.

export const ROOT = "/";

const encodeByte = (byte) => "%" + byte.toString(16).toUpperCase().padStart(2, "0");

function encodeBytes(bytes) {
  return Array.from(bytes, (byte) => String.fromCharCode(byte)).join("")
    .replace(/[^\w.~-]/g, (ch) => encodeByte(ch.charCodeAt(0)));
}

export const encodeName = (text) => encodeBytes(new TextEncoder().encode(text));

export function toBytes(encoded) {
  const bytes = encoded.replace(/%([0-9a-f]{2})/gi, (_, hex) => String.fromCharCode(parseInt(hex, 16)));
  return Uint8Array.from(bytes, (ch) => ch.charCodeAt(0));
}

export const split = (path) => path.split("/").filter(Boolean);
export const join = (folder, name) => (folder === ROOT ? "" : folder) + "/" + name;
export const parentOf = (path) => path.slice(0, path.lastIndexOf("/")) || ROOT;
export const lastOf = (path) => path.slice(path.lastIndexOf("/") + 1);
export const isWithin = (path, folder) => join(path, "").startsWith(join(folder, ""));

export const fromText = (text) => ROOT + split(text).map(encodeName).join("/");
export const fromAddress = (address) =>
  ROOT + split(address).map((name) => encodeBytes(toBytes(name))).join("/");

// "image (2).jpg" for "image.jpg".
export const addNumber = (path, number) =>
  path.replace(/([^/])(\.[^./]*)?$/, `$1${encodeName(` (${number})`)}$2`);

export const folderAddress = (path) => join(path, "");
// Without the query the server answers a browser with this page wherever it can.
export const dataAddress = (path) => `${path}?data`;

const decoder = new TextDecoder("utf-8", { ignoreBOM: true });
const decode = (encoded) => decoder.decode(toBytes(encoded));

// For a field in which the user edits the name: what he leaves alone stays as it is. No field can
// hold line ends.
export const toFieldText = (encoded) => decode(encoded).replace(/[\r\n]/g, "\uFFFD");

// The same for all names that look alike because "ü" is one character in one of them, and in another
// a "u" with two dots, as Macs write it.
export const compose = (path) => split(path).map((name) => {
  const text = decode(name);
  return "/" + (text.includes("\uFFFD") ? name : encodeName(text.normalize()));
}).join("");

// Characters that are invisible or turn the text around could pass one name off as another.
export const toText = (encoded) =>
  decode(encoded).replace(/[\p{Cc}\p{Bidi_Control}\u200B\u2028\u2029\u2060\uFEFF]/gu, "\uFFFD");

// So could blanks at the ends of a name, which are shown as "␣".
export const toLabel = (encoded) => toText(encoded).split("/")
  .map((name) => name.replace(/^\s+|\s+$/g, (blanks) => "␣".repeat(blanks.length))).join("/");

export const nameOf = (path) => toLabel(lastOf(path));
