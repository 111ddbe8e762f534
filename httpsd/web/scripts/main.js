// Leads from the log-in to the files and back.

import { findLoginWhenReachable, logOut } from "./account.js";
import { ask } from "./dialog.js";
import { byId } from "./elements.js";
import { download } from "./entry-actions.js";
import { closeFolderView, currentFolder, openFolderView, refresh } from "./folder-view.js";
import { formatCount } from "./format.js";
import { askForLogin, closeLoginForm } from "./login-form.js";
import { announce, showProblem } from "./notices.js";
import { ROOT, parentOf } from "./paths.js";
import { isFile, loginSignal, reportEndedLogin, serverEvents } from "./server.js";
import "./upload-panel.js";
import { dismiss, inState, queueEvents, uploads } from "./upload-queue.js";
import "./upload-sources.js";

// The tabs of a browser share one log-in. A tab that went on unaware of a change would show one
// user's files and delete another's.
const otherTabs = new BroadcastChannel("login");
let user;

// Another user must get nothing of this user's page, above all none of the uploads.
function beginAnew() {
  uploads.forEach(dismiss);
  location.reload();
}

async function enter({ name, home, top }) {
  user ??= name;
  if (name !== user) return beginAnew();
  closeLoginForm();
  byId("account").hidden = false;
  // The bare address of the server leads home. If the history has a state for it, the user has gone
  // up to the top folder.
  const path = currentFolder() === ROOT && !history.state ? home : currentFolder();
  const wantsFile = !location.pathname.endsWith("/") && await isFile(path).catch(() => false);
  await openFolderView(wantsFile ? parentOf(path) : path, top);
  if (wantsFile) download(path);
}

// The address stays as it is, so that the next log-in leads to the same folder.
async function leave(note) {
  byId("account").hidden = true;
  closeFolderView();
  enter(await askForLogin(note));
  otherTabs.postMessage("logged-in");
}

async function onLogOut() {
  const missing = inState("waiting", "running", "failed").length;
  if (missing && !await ask({
    title: "Log out?",
    text: `${formatCount(missing, "upload")} won’t reach the server, or only in part.`,
    confirm: "Log out", isDangerous: true, signal: loginSignal(),
  })) return;
  uploads.forEach(dismiss);
  try {
    await logOut();
  } catch (error) {
    return showProblem("You are still logged in.", error);
  }
  history.replaceState(null, "", ROOT);
  byId("login").reset();
  leave("You have logged out.");
  reportEndedLogin();  // after leave(), so that its note stays
  otherTabs.postMessage("logged-out");
}

byId("log-out").addEventListener("click", onLogOut);
queueEvents.addEventListener("idle", () => refresh());
serverEvents.addEventListener("login-ended", ({ detail }) => {
  if (byId("login").hidden) leave(`${detail.message} Log in again to go on.`);
});
otherTabs.addEventListener("message", async ({ data }) => {
  reportEndedLogin();
  const login = data === "logged-in" && await findLoginWhenReachable();
  if (login) enter(login);
});

// After Back, a browser may show the page as it was, though another user has logged in since.
addEventListener("pageshow", ({ persisted }) => {
  if (persisted) beginAnew();
});

async function begin() {
  const login = await findLoginWhenReachable(
    () => announce("The server can’t be reached. Trying again…"));
  if (login) enter(login);
  else leave();
}

byId("requirements").remove();  // the note for browsers that can't run this script
begin();
