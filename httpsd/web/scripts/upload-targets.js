// What the server has where an upload is to go.

import { listFolder } from "./listing.js";
import { compose, join, lastOf, parentOf } from "./paths.js";
import { Status, request } from "./server.js";

// So that a thousand small files don't cost a thousand listings.
const TRUSTED_MILLISECONDS = 1000;

const listings = new Map();  // by folder

export const forgetListings = () => listings.clear();

async function readListing(folder, signal) {
  const entries = await listFolder(folder, signal).catch((error) => {
    if (error.status === Status.notFound) return [];
    throw error;
  });
  return new Map([compose, (path) => path].flatMap((spell) =>
    entries.map((entry) => [spell(entry.path), entry])));
}

async function readEntries(folder, signal) {
  const known = listings.get(folder);
  if (known && performance.now() - known.time < TRUSTED_MILLISECONDS) return known.entries;
  const listing = { entries: readListing(folder, signal), time: Infinity };  // until it is there
  listings.set(folder, listing);
  try {
    return await listing.entries;
  } finally {
    listing.time = performance.now();
  }
}

// The entry that has that name, or one that looks the same; if there is none, only a `path`. It
// looks from `base` downwards, because the server counts the listing of a file as a download, and
// that of a missing folder as a failed one.
export async function findEntry({ path, base }, signal) {
  const above = parentOf(path);
  const folder = above === base ? { path: base, kind: "folder" }
    : await findEntry({ path: above, base }, signal);
  const wanted = join(folder.path, lastOf(path));
  if (!folder.kind || folder.kind === "file") return { path: wanted };
  const entries = await readEntries(folder.path, signal);
  return entries.get(wanted) ?? entries.get(compose(wanted)) ?? { path: wanted };
}

export const findKind = async (upload, signal) => (await findEntry(upload, signal)).kind;

// Whether something has this name at the moment, also in a folder that accepts files and can't be
// read.
export async function exists(path, signal) {
  try {
    await request(path, { method: "PROPFIND", headers: { Depth: "0" }, signal });
  } catch (error) {
    if (error.isRefusal) return false;
    throw error;
  }
  return true;
}
