// The log-in, as the server knows it.

import { ROOT, encodeName, fromText } from "./paths.js";
import { parseXml, post, readValue } from "./server.js";

// The user's name, the folder in which he begins, and the topmost one that he may see.
function readUser(xml) {
  const home = fromText(readValue(xml, "home-directory") ?? ROOT);
  const top = readValue(xml, "root-directory") ? ROOT : home;
  return { name: readValue(xml, "user-name"), home, top };
}

// The user, or null when nobody is logged in.
async function findLogin() {
  const xml = parseXml(await post("auth-info"));
  return readValue(xml, "authenticated") === "1" ? readUser(xml) : null;
}

// The same. While the server can't be reached, it tries again and calls `tell` each time: the user
// may be logged in still, and must not be asked for the password.
export async function awaitLogin(tell = () => {}) {
  for (;;) {
    try {
      return await findLogin();
    } catch (error) {
      if (!error.isUnreachable) return null;
    }
    tell();
    await new Promise((resolve) => setTimeout(resolve, 1000));
  }
}

export const logOut = () => post("logout");

export async function logIn(user, password) {
  const fields = { username: encodeName(user), password: encodeName(password) };
  return readUser(parseXml(await post("login", fields)));
}
