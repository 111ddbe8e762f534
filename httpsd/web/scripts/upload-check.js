// Asking before an upload replaces a file.

import { ask } from "./dialog.js";
import { formatCount } from "./format.js";
import { Status, loginSignal } from "./server.js";
import { enqueue, fail, findUnfinished, labelOf } from "./upload-queue.js";
import { findKind, forgetListings } from "./upload-targets.js";

const MOST_NAMES = 100;

async function findReplacing(uploads) {
  const promised = new Set(findUnfinished().map(({ path }) => path));
  const replacing = [];
  forgetListings();
  for (const upload of uploads.filter(({ file }) => file)) {
    const kind = promised.has(upload.path) ? "file" : await findKind(upload);
    if (kind && kind !== "folder") replacing.push(upload);
    promised.add(upload.path);
  }
  return replacing;
}

function allowReplacing(uploads) {
  for (const upload of uploads) upload.mayReplace = true;
}

// A folder may take files without showing them.
async function askBlindly(uploads, error, signal) {
  const answer = await ask({
    title: "Upload without checking?", confirm: "Upload", signal,
    text: `The folder can’t be read (${error.message.replace(/\.$/, "")}). ` +
      "Files of the same name would be replaced.",
  });
  if (answer) allowReplacing(uploads);
  return answer ? uploads : [];
}

// Those of them that shall go up.
async function choose(uploads, signal) {
  let replacing;
  try {
    replacing = await findReplacing(uploads);
  } catch (error) {
    if (error.endsLogin || error.status === Status.none) throw error;
    return askBlindly(uploads, error, signal);
  }
  if (replacing.length === 0) return uploads;

  const names = replacing.slice(0, MOST_NAMES).map(labelOf);
  if (replacing.length > MOST_NAMES) names.push(`and ${replacing.length - MOST_NAMES} more`);
  const hint = replacing.some(({ sent }) => sent) ? ", perhaps as a part from the last try" : "";
  const answer = await ask({
    title: `Replace ${formatCount(replacing.length, "file")}?`,
    text: `Already on the server${hint}:`, names, signal,
    confirm: "Replace", other: replacing.length < uploads.length ? "Skip" : null, isDangerous: true,
  });
  if (answer === "confirm") allowReplacing(replacing);
  if (answer !== "other") return answer ? uploads : [];
  const skipped = new Set(replacing);
  return uploads.filter((upload) => !skipped.has(upload));
}

const starting = new Set();

// New uploads, or those that are tried again. A retry asks again: what stands under that name may
// be another's by now, or the user another.
export async function start(wanted) {
  const uploads = wanted.filter((upload) => !starting.has(upload));  // after a double click
  const signal = loginSignal();
  for (const upload of uploads) {
    starting.add(upload);
    upload.mayReplace = false;
  }
  try {
    const chosen = await choose(uploads, signal);
    signal.throwIfAborted();
    enqueue(chosen);
  } catch (error) {
    fail(uploads, error);
  }
  for (const upload of uploads) starting.delete(upload);
}
