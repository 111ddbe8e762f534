// All markup stands in the pages. Scripts copy templates and set text, so no name is ever parsed.

export const byId = (id) => document.getElementById(id);

export const copyTemplate = (id) => byId(id).content.firstElementChild.cloneNode(true);

export function createElement(tag, properties) {
  return Object.assign(document.createElement(tag), properties);
}

// With a modifier key a link is the browser's to open.
export const isPlainClick = (event) =>
  !(event.ctrlKey || event.metaKey || event.shiftKey || event.altKey);
