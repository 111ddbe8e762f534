// All markup stands in the pages. Scripts copy templates and set text, so file names are never
// parsed as HTML.

export const byId = (id) => document.getElementById(id);

export const copyTemplate = (id) => byId(id).content.firstElementChild.cloneNode(true);

export function createElement(tag, properties) {
  return Object.assign(document.createElement(tag), properties);
}

// If a modifier key is held, the browser opens the link itself, for example in a new tab.
export const isPlainClick = (event) =>
  !(event.ctrlKey || event.metaKey || event.shiftKey || event.altKey);
