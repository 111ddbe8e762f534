// Asks the user questions, one at a time.

import { byId, createElement } from "./elements.js";

const dialog = byId("dialog");
const field = byId("dialog-field");
let lastQuestion = Promise.resolve();

function fill({
  title, text = "", names = [], label, value = "", confirm, others = {}, isDangerous,
}) {
  byId("dialog-title").textContent = title;
  byId("dialog-text").textContent = text;
  byId("dialog-names").replaceChildren(
    ...names.map((name) => createElement("li", { textContent: name })));
  byId("dialog-label").textContent = label ?? "";
  field.hidden = field.disabled = !label;
  field.value = value;
  byId("dialog-error").textContent = "";
  byId("dialog-others").replaceChildren(...Object.entries(others).map(([value, textContent]) =>
    createElement("button", { type: "button", value, textContent })));
  byId("dialog-confirm").textContent = confirm;
  byId("dialog-confirm").className = isDangerous ? "danger" : "primary";
}

function show(question, resolve) {
  if (question.signal.aborted) return resolve(null);
  let answer = null;
  let work = null;
  const close = () => dialog.close();

  async function act() {
    byId("dialog-error").textContent = "";
    dialog.ariaBusy = "true";
    try {
      await question.act?.(field.value);
      answer = "confirm";
      dialog.close();
    } catch (error) {
      byId("dialog-error").textContent = error.message;
      if (error.endsLogin) dialog.close();
      else if (!dialog.open) dialog.showModal();  // the user has closed it, but must see the error
    }
    dialog.ariaBusy = null;
  }

  dialog.onsubmit = (event) => {
    event.preventDefault();
    work ??= act().finally(() => (work = null));
  };
  byId("dialog-cancel").onclick = close;
  question.signal.addEventListener("abort", close);
  byId("dialog-others").onclick = ({ target }) => {
    answer = target.closest("button")?.value;  // page translators put elements into buttons
    dialog.close();
  };
  dialog.onclose = async () => {
    await work;
    if (dialog.open) return;
    question.signal.removeEventListener("abort", close);
    resolve(answer);
  };

  fill(question);
  dialog.showModal();
  (question.label ? field : byId("dialog-cancel")).focus();
  const extension = field.value.lastIndexOf(".");
  field.setSelectionRange(0, extension > 0 ? extension : field.value.length);
}

// `others` has the texts of further buttons. Returns the key of the one that the user has chosen,
// "confirm" for the main button, or null if the user cancels or `signal` withdraws the question.
// With a `label`, the dialog asks for a text. `act` gets that text and does the work of the main
// button. If it fails, the dialog shows the error and stays open, unless the log-in has ended.
export function ask(question) {
  lastQuestion = lastQuestion.then(() => new Promise((resolve) => show(question, resolve)));
  return lastQuestion;
}
