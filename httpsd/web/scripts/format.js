// Numbers and dates for people.

const oneDecimal = new Intl.NumberFormat(undefined, { maximumFractionDigits: 1 });
const dates = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

function scale(value, units) {
  let step = 0;
  for (; value >= 999.95 && step < units.length - 1; ++step) value /= 1000;
  return `${oneDecimal.format(value)} ${units[step]}`;
}

export const formatSize = (bytes) => scale(bytes, ["B", "kB", "MB", "GB", "TB", "PB"]);
export const formatBitRate = (bytesPerSecond) =>
  scale(bytesPerSecond * 8, ["bit/s", "kbit/s", "Mbit/s", "Gbit/s"]);
export const formatProgress = (done, total) => `${formatSize(done)} of ${formatSize(total)}`;
export const formatNumber = (number) => oneDecimal.format(number);
export const formatCount = (count, noun) => `${formatNumber(count)} ${noun}${count === 1 ? "" : "s"}`;

// Returns an empty text if the time is unknown, or outside the range of Date.
export const formatDate = (milliseconds) =>
  Number.isNaN(new Date(milliseconds).getTime()) ? "" : dates.format(milliseconds);
