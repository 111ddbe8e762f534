// From the log-in to the files and back.

import { awaitLogin, logOut } from "./account.js";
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
import {
  currentUser, dismiss, holdUploads, inState, keepUploadsOf, queueEvents, uploads,
} from "./upload-queue.js";
import "./upload-sources.js";

// The tabs of a browser share one log-in. A tab that went on unaware of a change would show one
// user's files and delete another's.
const otherTabs = new BroadcastChannel("login");

const tellOfWaiting = () => announce("The server can’t be reached. Trying again…");

async function enter({ name, home, top }) {
  closeLoginForm();
  const missing = keepUploadsOf(name);
  byId("account").hidden = false;
  // The bare address of the server leads home, unless the user has climbed there.
  const path = currentFolder() === ROOT && !history.state ? home : currentFolder();
  const wantsFile = !location.pathname.endsWith("/") && await isFile(path).catch(() => false);
  await openFolderView(wantsFile ? parentOf(path) : path, top);
  if (wantsFile) download(path);
  if (missing) {
    showProblem("Another user has logged in.",
      new Error(`${formatCount(missing, "upload")} of the one before didn’t reach the server.`));
  }
}

// The address stays, and so leads to the same folder afterwards.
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
  reportEndedLogin();
  otherTabs.postMessage("logged-out");
}

byId("log-out").addEventListener("click", onLogOut);
queueEvents.addEventListener("idle", () => refresh());
serverEvents.addEventListener("login-ended", ({ detail }) => {
  if (byId("login").hidden) leave(`${detail.message} Log in again to go on.`);
});
otherTabs.addEventListener("message", async ({ data }) => {
  reportEndedLogin();
  const user = data === "logged-in" && await awaitLogin();
  if (user) enter(user);
});

// The browser has brought the page back as it was. Safari's hasn't told it who has logged in
// meanwhile.
async function onReturn() {
  const wasLoggedIn = byId("login").hidden;
  closeFolderView();
  const user = await awaitLogin(tellOfWaiting);
  if (wasLoggedIn && user?.name !== currentUser()) reportEndedLogin();
  if (user) enter(user);
}

addEventListener("pageshow", ({ persisted }) => {
  if (persisted) holdUploads(onReturn());
});

async function begin() {
  const user = await awaitLogin(tellOfWaiting);
  if (user) enter(user);
  else leave();
}

byId("requirements").remove();
begin();
