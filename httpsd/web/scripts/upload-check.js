// Asking before an upload replaces a file.

import { ask } from "./dialog.js";
import { formatCount } from "./format.js";
import { announce } from "./notices.js";
import { compose } from "./paths.js";
import { connectionLost, loginSignal } from "./server.js";
import { enqueue, fail, findUnfinished, labelOf } from "./upload-queue.js";
import { findEntry, forgetListings } from "./upload-targets.js";

const MOST_NAMES = 100;
const PATIENCE_MILLISECONDS = 500;

// If several files that are chosen together have one name, or names that look the same, all of them
// shall arrive.
function numberRepeated(uploads) {
  const paths = new Map();
  for (const upload of uploads) {
    const look = compose(upload.path);
    upload.ifTaken = paths.has(look) ? "number" : "fail";
    if (!paths.has(look)) paths.set(look, upload.path);
    upload.path = paths.get(look);
  }
}

// The kind of the entry that has the upload's name already, or one that looks the same. The upload
// takes over that spelling, or people would find two files that seem to have one name.
async function findRival(upload, promised) {
  if (promised.has(upload.path)) return "file";
  const { path, kind } = await findEntry(upload);
  upload.path = path;
  return kind;
}

async function findReplacing(uploads, promised) {
  const hint = setTimeout(() => announce("Looking at what is on the server…"),
    PATIENCE_MILLISECONDS);
  forgetListings();
  const kinds = await Promise.all(uploads.map((upload) => findRival(upload, promised)))
    .finally(() => clearTimeout(hint));
  return uploads.filter(({ file, ifTaken }, index) =>
    file && ifTaken === "fail" && kinds[index] && kinds[index] !== "folder");
}

const OTHERS = { number: "Keep both" };

function decide(uploads, answer) {
  const ifTaken = answer === "confirm" ? "replace" : answer;
  for (const upload of uploads) if (upload.ifTaken === "fail") upload.ifTaken = ifTaken;
}

// Some folders accept files and can't be read. The user can't know then which files he would
// replace.
async function askBlindly(uploads, error, signal) {
  const answer = await ask({
    title: "Upload without checking?", confirm: "Upload", signal,
    others: { ...OTHERS, replace: "Replace" },
    text: `The folder can’t be read (${error.message.replace(/\.$/, "")}). ` +
      "Files whose name is taken there fail, unless you keep both or replace them.",
  });
  if (answer && answer !== "confirm") decide(uploads, answer);
  return answer ? uploads : [];
}

// Answers the uploads that the user goes on with.
async function choose(uploads, signal) {
  const promised = new Set(findUnfinished().map(({ path }) => path));
  let replacing;
  try {
    replacing = await findReplacing(uploads, promised);
  } catch (error) {
    if (!error.isRefusal) throw error;
    return askBlindly(uploads, error, signal);
  }
  if (replacing.length === 0) return uploads;

  const names = replacing.slice(0, MOST_NAMES).map(labelOf);
  if (replacing.length > MOST_NAMES) names.push(`and ${replacing.length - MOST_NAMES} more`);
  const way = replacing.some(({ path }) => promised.has(path)) ? " or on the way there" : "";
  const answer = await ask({
    title: `Replace ${formatCount(replacing.length, "file")}?`,
    text: `Already on the server${way}:`, names, signal, confirm: "Replace",
    others: replacing.length < uploads.length ? { skip: "Skip", ...OTHERS } : OTHERS,
    isDangerous: true,
  });
  if (!answer) return [];
  if (answer !== "skip") {
    decide(replacing, answer);
    return uploads;
  }
  const skipped = new Set(replacing);
  return uploads.filter((upload) => !skipped.has(upload));
}

const starting = new Set();

// Begins new uploads, or tries failed ones again. Both ask before they replace a file: since the
// first try, somebody else may have put one there.
export async function start(wanted) {
  const uploads = wanted.filter((upload) => !starting.has(upload));  // after a double click
  const signal = loginSignal();
  for (const upload of uploads) starting.add(upload);
  numberRepeated(uploads);
  try {
    const chosen = await choose(uploads, signal);
    if (signal.aborted) throw signal.reason ?? connectionLost();
    enqueue(chosen);
  } catch (error) {
    fail(uploads, error);
  }
  for (const upload of uploads) starting.delete(upload);
}
