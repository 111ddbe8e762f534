// Requests to the server, and the words for their failures.

import { dataAddress, encodeText } from "./paths.js";

export const Status = {
  none: 0, unauthorized: 401, forbidden: 403, notFound: 404, exists: 405, conflict: 409,
  conditionNotMet: 412, emptyRange: 416, expired: 440, addressChanged: 452, full: 507,
};

const LOGIN_ENDINGS = {
  [Status.unauthorized]: "Your log-in has ended.",
  [Status.expired]: "Your log-in has expired.",
  [Status.addressChanged]: "Your log-in has ended because your network address changed.",
};

// The server's words for these mislead people: "no space left on device" sounds like their phone.
const PLAIN_WORDS = {
  [Status.notFound]: "The file or folder is no longer there.",
  [Status.full]: "The server has no space left for your files.",
};

// Sends "login-ended", with the error as its detail.
export const serverEvents = new EventTarget();
let login = new AbortController();

export class ServerError extends Error {
  constructor(status, message) {
    super(message);
    this.status = status;
  }

  get endsLogin() {
    return this.status in LOGIN_ENDINGS;
  }

  // Whether the server can't be reached, perhaps only for a moment. A proxy before it then answers
  // with one of the three numbers.
  get isUnreachable() {
    return [Status.none, 502, 503, 504].includes(this.status);
  }

  // Whether an answer has come and the log-in goes on, so that other requests may succeed.
  get isRefusal() {
    return this.status !== Status.none && !this.endsLogin;
  }
}

// Aborted when the present log-in ends.
export const loginSignal = () => login.signal;

export function reportEndedLogin(status = Status.unauthorized) {
  const error = new ServerError(status, LOGIN_ENDINGS[status]);
  login.abort(error);
  login = new AbortController();
  serverEvents.dispatchEvent(new CustomEvent("login-ended", { detail: error }));
  return error;
}

export const connectionLost = () =>
  new ServerError(Status.none, "The connection to the server was lost.");

export const parseXml = (text) => new DOMParser().parseFromString(text, "text/xml");
export const readValue = (xml, name) => xml.querySelector(name)?.textContent;

// Makes an error of the server's answer. If the log-in has ended, the answer is the log-in page,
// which has no message.
export function readRefusal(status, type, body) {
  if (status in PLAIN_WORDS) return new ServerError(status, PLAIN_WORDS[status]);
  const words = body && type?.startsWith("text/xml") && readValue(parseXml(body), "Message");
  if (words) return new ServerError(status, words.replace(/\p{L}$/u, "$&."));  // with a full stop
  if (status in LOGIN_ENDINGS) return reportEndedLogin(status);
  return new ServerError(status, `The server answered ${status}.`);
}

const failAsLost = () => Promise.reject(connectionLost());

export const readText = (response) => response.text().catch(failAsLost);

export async function request(address, options) {
  // The page's own address may hold a name and password, with which fetch refuses to work.
  const response = await fetch(location.origin + address, { cache: "no-store", ...options })
    .catch(failAsLost);
  if (response.ok) return response;
  const type = response.headers.get("Content-Type");
  throw readRefusal(response.status, type, await readText(response));
}

// The values of `fields` are percent-encoded already.
export async function post(action, fields = {}) {
  return readText(await request("/", {
    method: "POST",
    headers: { "Content-Type": "application/x-www-form-urlencoded; charset=UTF-8" },
    body: Object.entries({ request: action, ...fields }).map((pair) => pair.join("=")).join("&"),
  }));
}

export const createFolder = (path) => post("create_dir", { path }).catch((error) => {
  // The server's words for these two are made for WebDAV, and speak of URLs.
  if (error.status === Status.exists) error.message = "The name is taken.";
  if (error.status === Status.conflict) error.message = PLAIN_WORDS[Status.notFound];
  throw error;
});

export const remove = (path) => post("delete", { path });
export const rename = (path, name) => post("rename", { path, new_name: encodeText(name) });

export const holdsFile = (response) => response.headers.has("Content-Disposition");

// Returns whether the path is a file and not a folder, and fails if it can't be read. Asks for a
// range that no file has, so that the server counts no download. HEAD wouldn't do: it may be turned
// off, and its errors have no message.
export async function isFile(path) {
  try {
    const response = await request(dataAddress(path), { headers: { Range: "bytes=-0" } });
    await response.body?.cancel();
    return holdsFile(response);  // the answer for an empty file is the file itself
  } catch (error) {
    if (error.status === Status.emptyRange) return true;
    throw error;
  }
}
