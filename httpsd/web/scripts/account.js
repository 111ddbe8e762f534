// The log-in, as the server knows it.

import { ROOT, encodeName, fromText } from "./paths.js";
import { Status, parseXml, post, readValue } from "./server.js";

// The user's name, the folder in which he begins, and the topmost one that he may see.
function readUser(xml) {
  const home = fromText(readValue(xml, "home-directory") ?? ROOT);
  const top = readValue(xml, "root-directory") ? ROOT : home;
  return { name: readValue(xml, "user-name"), home, top };
}

// The user, or null when nobody is logged in.
export async function findLogin() {
  const xml = parseXml(await post("auth-info"));
  return readValue(xml, "authenticated") === "1" ? readUser(xml) : null;
}

// The same, but tries again while the server can't be reached, and calls `tell` each time: a log-in
// form would have the user end the log-in that he has.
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
  const answer = await post("login", fields).catch(async (error) => {
    if (error.status !== Status.badRequest) throw error;
    // Another tab has logged in meanwhile, and its cookie came with this request.
    await logOut();
    return post("login", fields);
  });
  return readUser(parseXml(answer));
}
