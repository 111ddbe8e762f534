// What the page tells outside its dialog.

import { byId } from "./elements.js";

const ANNOUNCEMENT_MILLISECONDS = 4000;
let timer;

// Good news, which goes by itself.
export function announce(text) {
  byId("announcement").textContent = text;
  clearTimeout(timer);
  timer = setTimeout(() => byId("announcement").replaceChildren(), ANNOUNCEMENT_MILLISECONDS);
}

// The log-in form tells of an ended log-in.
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
