// The log-in, as the server knows it.

import { ROOT, encodeText, fromText } from "./paths.js";
import { parseXml, post, readValue } from "./server.js";

// The user's name, the folder where the user begins, and the topmost one that the user may see.
function readUser(xml) {
  const home = fromText(readValue(xml, "home-directory") ?? ROOT);
  // "root-directory" is empty if the user may not leave the home directory.
  const top = readValue(xml, "root-directory") ? ROOT : home;
  return { name: readValue(xml, "user-name"), home, top };
}

// Returns the user, or null if nobody is logged in.
async function findLogin() {
  const xml = parseXml(await post("auth-info"));
  return readValue(xml, "authenticated") === "1" ? readUser(xml) : null;
}

// Like findLogin, but while the server can't be reached, tries again and calls `tell` each time:
// the user may still be logged in, and must not be asked for the password.
export async function findLoginWhenReachable(tell = () => {}) {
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
  const fields = { username: encodeText(user), password: encodeText(password) };
  return readUser(parseXml(await post("login", fields)));
}
