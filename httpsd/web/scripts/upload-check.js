// Asks the user before an upload replaces a file.

import { ask } from "./dialog.js";
import { formatCount } from "./format.js";
import { listFolder } from "./listing.js";
import { parentOf } from "./paths.js";
import { connectionLost, loginSignal } from "./server.js";
import { enqueue, fail, labelOf } from "./upload-queue.js";

const MOST_NAMES = 100;

// Returns the kind of each entry of a folder, by its path. Returns none if the folder can't be
// read: the user may still be allowed to upload to it.
async function readKinds(folder) {
  const entries = await listFolder(folder).catch((error) => {
    if (error.isRefusal) return [];
    throw error;
  });
  return new Map(entries.map(({ path, kind }) => [path, kind]));
}

// Returns the uploads that would replace a file, as far as the user may see which files there are.
async function findReplacing(uploads) {
  const folders = new Map();
  // Looks downwards from `base`, which the user had open, and asks only for folders that are there:
  // the server counts a request for a file as a download, and one for a missing path as a failed
  // download.
  async function findKind({ path, base }) {
    const folder = parentOf(path);
    if (folder !== base) {
      const kind = await findKind({ path: folder, base });
      if (!kind || kind === "file") return undefined;
    }
    if (!folders.has(folder)) folders.set(folder, readKinds(folder));
    return (await folders.get(folder)).get(path);
  }
  const kinds = await Promise.all(uploads.map(findKind));
  return uploads.filter(({ file }, index) => file && kinds[index] && kinds[index] !== "folder");
}

// Returns the uploads with which the user wants to go on.
async function choose(uploads, signal) {
  const replacing = await findReplacing(uploads);
  if (replacing.length === 0) return uploads;

  const names = replacing.slice(0, MOST_NAMES).map(labelOf);
  if (replacing.length > MOST_NAMES) names.push(`and ${replacing.length - MOST_NAMES} more`);
  const answer = await ask({
    title: `Replace ${formatCount(replacing.length, "file")}?`,
    text: "Already on the server:", names, signal, confirm: "Replace",
    others: { ...replacing.length < uploads.length && { skip: "Skip" }, keepBoth: "Keep both" },
    isDangerous: true,
  });
  if (!answer) return [];
  if (answer === "skip") return uploads.filter((upload) => !replacing.includes(upload));
  for (const upload of replacing) {
    upload.replaces = answer === "confirm";
    upload.needsOtherName = answer === "keepBoth";
  }
  return uploads;
}

// Begins new uploads, or tries old ones again. Asks before a file is replaced, also at a further
// try: since the first one, somebody else may have put a file there.
export async function start(uploads) {
  const signal = loginSignal();
  for (const upload of uploads) upload.replaces = upload.needsOtherName = false;
  try {
    const chosen = await choose(uploads, signal);
    if (signal.aborted) throw signal.reason ?? connectionLost();  // old browsers keep no reason
    enqueue(chosen);
  } catch (error) {
    fail(uploads, error);
  }
}
