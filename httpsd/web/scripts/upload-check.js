// Asking before an upload replaces a file.

import { ask } from "./dialog.js";
import { formatCount } from "./format.js";
import { listFolder } from "./listing.js";
import { parentOf } from "./paths.js";
import { Status } from "./server.js";
import { enqueue, fail, findUnfinished, labelOf } from "./upload-queue.js";

const MOST_NAMES = 100;

// Looks anew, since the list on the screen may be old.
async function findReplacing(uploads) {
  const promised = new Set(findUnfinished().map(({ path }) => path));
  const listings = new Map();

  async function readPaths(folder) {
    try {
      return new Set((await listFolder(folder)).map(({ path }) => path));
    } catch (error) {
      if (error.status === Status.notFound) return new Set();
      throw error;
    }
  }

  async function exists(path, base) {
    const folder = parentOf(path);
    if (folder !== base && !await exists(folder, base)) return false;
    if (!listings.has(folder)) listings.set(folder, await readPaths(folder));
    return listings.get(folder).has(path);
  }

  const replacing = new Set();
  for (const upload of uploads.filter(({ file }) => file)) {
    if (promised.has(upload.path) || await exists(upload.path, upload.base)) replacing.add(upload);
    promised.add(upload.path);
  }
  return replacing;
}

// A folder may take files without showing them.
async function askBlindly(uploads, error) {
  const answer = await ask({
    title: "Upload without checking?", confirm: "Upload",
    text: `The folder can’t be read (${error.message.replace(/\.$/, "")}). ` +
      "Files of the same name would be replaced.",
  });
  return answer ? uploads : [];
}

// Those of them that shall go up.
async function choose(uploads) {
  let replacing;
  try {
    replacing = await findReplacing(uploads);
  } catch (error) {
    if (error.endsLogin || error.status === Status.none) throw error;
    return askBlindly(uploads, error);
  }
  if (replacing.size === 0) return uploads;

  const names = [...replacing].slice(0, MOST_NAMES).map(labelOf);
  if (replacing.size > MOST_NAMES) names.push(`and ${replacing.size - MOST_NAMES} more`);
  const answer = await ask({
    title: `Replace ${formatCount(replacing.size, "file")}?`, text: "Already on the server:", names,
    confirm: "Replace", other: replacing.size < uploads.length ? "Skip" : null, isDangerous: true,
  });
  if (answer === "other") return uploads.filter((upload) => !replacing.has(upload));
  return answer ? uploads : [];
}

// New uploads, or those that are tried again. Each is asked about once: what a later try finds on
// the server is its own beginning.
export async function start(uploads) {
  const unchecked = uploads.filter(({ isChecked }) => !isChecked);
  enqueue(uploads.filter(({ isChecked }) => isChecked));
  try {
    const chosen = await choose(unchecked);
    for (const upload of chosen) upload.isChecked = true;
    enqueue(chosen);
  } catch (error) {
    fail(unchecked, error);
  }
}
