// What the server has where an upload is to go.

import { listFolder } from "./listing.js";
import { parentOf } from "./paths.js";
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
  return new Map(entries.map(({ path, kind }) => [path, kind]));
}

async function readKinds(folder, signal) {
  const known = listings.get(folder);
  if (known && performance.now() - known.time < TRUSTED_MILLISECONDS) return known.kinds;
  const listing = { kinds: readListing(folder, signal), time: Infinity };  // until it is there
  listings.set(folder, listing);
  try {
    return await listing.kinds;
  } finally {
    listing.time = performance.now();
  }
}

// The kind of that entry, if there is one. From `base` downwards, because the server takes the
// listing of a file for a download, and that of a missing folder for a failed one.
export async function findKind({ path, base }, signal) {
  const folder = parentOf(path);
  const kindOfFolder = folder === base ? "folder" : await findKind({ path: folder, base }, signal);
  if (!kindOfFolder || kindOfFolder === "file") return undefined;
  return (await readKinds(folder, signal)).get(path);
}

// Whether something has this name at the moment, also in a folder that takes files without showing
// them.
export async function exists(path, signal) {
  try {
    await request(path, { method: "PROPFIND", headers: { Depth: "0" }, signal });
  } catch (error) {
    if (error.isRefusal) return false;
    throw error;
  }
  return true;
}
