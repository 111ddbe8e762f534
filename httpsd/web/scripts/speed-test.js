// Downloads a file that the server makes up, and shows how fast it comes.

import { byId } from "./elements.js";
import { formatBitRate, formatProgress, formatSize } from "./format.js";
import { dataAddress } from "./paths.js";
import { connectionLost, request } from "./server.js";

const REDRAW_MILLISECONDS = 100;
let running = null;

function show(received, size, milliseconds) {
  const rate = received / Math.max(milliseconds, 1) * 1000;
  byId("rate").textContent = formatBitRate(rate);
  byId("progress").value = received / size;
  byId("amount").textContent = `${formatProgress(received, size)} · ${formatSize(rate)}/s`;
}

async function measure(size, signal) {
  show(0, size, 0);
  const response = await request(dataAddress(`/MarvossSpeedTest/${size}`), { signal });
  const reader = response.body.getReader();
  const start = performance.now();
  let received = 0;
  const redraw = () => show(received, size, performance.now() - start);
  const timer = setInterval(redraw, REDRAW_MILLISECONDS);
  try {
    for (let piece; !(piece = await reader.read()).done;) received += piece.value.length;
  } catch {
    throw connectionLost();
  } finally {
    clearInterval(timer);
    redraw();
  }
}

byId("speed").addEventListener("submit", async (event) => {
  event.preventDefault();
  if (running) return running.abort();
  running = new AbortController();
  byId("start").textContent = "Stop";
  byId("result").textContent = byId("error").textContent = "";
  byId("log-in").hidden = true;
  try {
    await measure(Number(byId("size").value), running.signal);
    byId("result").textContent = `Finished at ${byId("rate").textContent}.`;
  } catch (error) {
    if (running.signal.aborted) byId("result").textContent = "Stopped.";
    else byId("error").textContent = error.endsLogin ? "The test needs a log-in." : error.message;
    byId("log-in").hidden = !error.endsLogin;
  }
  running = null;
  byId("start").textContent = "Start";
});
