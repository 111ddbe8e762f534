// The form for name and password.

import { logIn } from "./account.js";
import { byId } from "./elements.js";

const form = byId("login");
const { username, password } = form.elements;

export function closeLoginForm() {
  password.value = "";
  form.hidden = true;
}

// Returns the user once the log-in has succeeded. `note` is shown, and says why it is needed.
export function askForLogin(note = "") {
  document.title = "Log in – Tervox";
  form.hidden = false;
  byId("login-note").textContent = note;
  byId("login-error").textContent = "";
  (username.value ? password : username).focus();

  return new Promise((resolve) => {
    form.onsubmit = async (event) => {
      event.preventDefault();
      if (form.ariaBusy) return;
      form.ariaBusy = "true";
      byId("login-error").textContent = "";
      try {
        // A phone's keyboard ends each word with a blank.
        resolve(await logIn(username.value.trim(), password.value));
      } catch (error) {
        byId("login-note").textContent = "";
        byId("login-error").textContent = error.message;
        password.focus();
        password.select();
      }
      form.ariaBusy = null;
    };
  });
}
