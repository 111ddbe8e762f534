// From the log-in to the files and back.

import { findLogin, logOut } from "./account.js";
import { ask } from "./dialog.js";
import { byId } from "./elements.js";
import { download } from "./entry-actions.js";
import { closeFolderView, currentFolder, openFolderView, refresh } from "./folder-view.js";
import { formatCount } from "./format.js";
import { askForLogin } from "./login-form.js";
import { showProblem } from "./notices.js";
import { ROOT, parentOf } from "./paths.js";
import { isFile, serverEvents } from "./server.js";
import "./upload-panel.js";
import { dismiss, inState, queueEvents, uploads } from "./upload-queue.js";
import "./upload-sources.js";

async function enter({ home, top }) {
  byId("account").hidden = false;
  // The bare address of the server leads home, unless the user has climbed there.
  const path = currentFolder() === ROOT && !history.state ? home : currentFolder();
  const wantsFile = !location.pathname.endsWith("/") && await isFile(path).catch(() => false);
  await openFolderView(wantsFile ? parentOf(path) : path, top);
  if (wantsFile) download(path);
}

// The address stays, and so leads to the same folder afterwards.
async function leave(note) {
  byId("account").hidden = true;
  byId("dialog").close();
  closeFolderView();
  enter(await askForLogin(note));
}

async function onLogOut() {
  const missing = inState("waiting", "running", "failed").length;
  if (missing && !await ask({
    title: "Log out?", text: `${formatCount(missing, "upload")} won’t reach the server.`,
    confirm: "Log out", isDangerous: true,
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
}

byId("log-out").addEventListener("click", onLogOut);
queueEvents.addEventListener("idle", () => refresh());
serverEvents.addEventListener("login-ended", ({ detail }) => {
  if (byId("login").hidden) leave(`${detail} Log in again to go on.`);
});

const places = await findLogin().catch(() => null);
if (places) enter(places);
else leave();
