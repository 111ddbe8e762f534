// The table of a folder's entries.

import { byId, copyTemplate, createElement } from "./elements.js";
import { formatDate, formatSize } from "./format.js";
import { folderAddress } from "./paths.js";

// The browser lays out only the groups of rows in view. Its search and screen readers still find
// every row.
const ROWS_IN_GROUP = 100;

const table = byId("entries");
const collator = new Intl.Collator(undefined, { numeric: true });
const rows = new Map();  // by path
const entryOfRow = new WeakMap();
const order = { key: "name", sign: 1 };
let entries = [];

function compare(a, b) {
  const difference = order.key === "name" ? 0 : (a[order.key] || 0) - (b[order.key] || 0);
  return (b.kind === "folder") - (a.kind === "folder") ||
    order.sign * (difference || collator.compare(a.name, b.name));
}

function makeRow(entry) {
  const row = copyTemplate("entry");
  const [name, size, modified, actions] = row.children;
  const link = name.firstElementChild;
  link.textContent = entry.name;
  link.className = `icon-${entry.kind}`;
  link.href = entry.kind === "folder" ? folderAddress(entry.path) : entry.path;
  if (entry.kind !== "file") link.ariaLabel = `${entry.name}, ${entry.kind}`;
  size.textContent = Number.isNaN(entry.size) ? "" : formatSize(entry.size);
  modified.textContent = formatDate(entry.modified);
  for (const button of actions.children) button.ariaLabel = `${button.title} ${entry.name}`;
  entryOfRow.set(row, entry);
  return row;
}

function arrange() {
  entries.sort(compare);
  const groups = [];
  for (let first = 0; first < entries.length; first += ROWS_IN_GROUP) {
    const members = entries.slice(first, first + ROWS_IN_GROUP);
    const group = createElement("tbody", { role: "rowgroup" });
    group.style.setProperty("--rows", members.length);
    group.append(...members.map((entry) => rows.get(entry.path)));
    groups.push(group);
  }
  table.replaceChildren(table.tHead, ...groups);
  table.hidden = entries.length === 0;
}

export const entryAt = (element) => entryOfRow.get(element.closest("tr"));

export function focusEntry(path, action = "open", options = {}) {
  rows.get(path)?.querySelector(`[data-action=${action}]`).focus(options);
}

// Returns the next entry, or the previous one if `entry` is the last.
export function findNeighbour(entry) {
  const index = entries.findIndex(({ path }) => path === entry.path);
  return entries[index + 1] ?? entries[index - 1];
}

export function showEntries(newEntries) {
  const focused = document.activeElement;
  const focusedEntry = entryAt(focused);
  entries = newEntries;
  rows.clear();
  for (const entry of entries) rows.set(entry.path, makeRow(entry));
  arrange();
  if (focusedEntry) focusEntry(focusedEntry.path, focused.dataset.action, { preventScroll: true });
}

table.tHead.addEventListener("click", ({ target }) => {
  const button = target.closest("[data-sort]");
  if (!button) return;
  const key = button.dataset.sort;
  order.sign = key === order.key ? -order.sign : 1;
  order.key = key;
  table.querySelector("[aria-sort]").removeAttribute("aria-sort");
  button.parentElement.setAttribute("aria-sort", order.sign > 0 ? "ascending" : "descending");
  arrange();
  button.focus();
});

table.addEventListener("keydown", (event) => {
  const index = entries.indexOf(entryAt(event.target));
  const next = { ArrowUp: index - 1, ArrowDown: index + 1, Home: 0, End: entries.length - 1 };
  const entry = index >= 0 && !event.altKey && entries[next[event.key]];
  if (!entry) return;
  event.preventDefault();
  focusEntry(entry.path, event.target.dataset.action);
});
