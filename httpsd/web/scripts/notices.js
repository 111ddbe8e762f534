// Messages outside the dialog.

import { byId } from "./elements.js";

const ANNOUNCEMENT_MILLISECONDS = 4000;
let timer;

// Shows a message for some seconds.
export function announce(text) {
  byId("announcement").textContent = text;
  clearTimeout(timer);
  timer = setTimeout(() => byId("announcement").replaceChildren(), ANNOUNCEMENT_MILLISECONDS);
}

// Does nothing if the log-in has ended: the log-in form tells the user that.
export function showProblem(what, error) {
  if (error.endsLogin) return;
  byId("problem").hidden = false;
  byId("problem-text").textContent = `${what} ${error.message}`;
}

export function clearProblem() {
  byId("problem").hidden = true;
}

byId("problem-dismiss").addEventListener("click", () => {
  clearProblem();
  byId("folder-name").focus({ preventScroll: true });
});
