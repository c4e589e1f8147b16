// Chooses the name of a downloaded file. The site's suggestion is changed so that it is possible on every disk.
import { extname } from "node:path";
import { headOf } from "@velmora/shared/utils/cut-text.ts";

const MAX_CHARACTERS = 180;
/** The limit for file names is 255 bytes. The rest is for a number, if the name is taken. */
const MAX_BYTES = 240;
/** A longer text after a dot isn't an extension. */
const MAX_EXTENSION_BYTES = 32;
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³]) *(?:\.|$)/i;

export function sanitizeDownloadFilename(suggested = "", platform = process.platform, now = Date.now()): string {
  const printable = [...suggested].filter((character) => character >= " " && character !== "\x7f").join("");
  const lastPart = printable.trim().split(/[/\\]/).at(-1)!;
  const name = lastPart.replace(/[<>:"|?*]/g, "_").toWellFormed();
  if (/^\.*$/.test(name)) return `download-${now}`;
  return shorten(platform === "win32" && DEVICE_NAME.test(name) ? `_${name}` : name);
}

function shorten(name: string): string {
  const extension = Buffer.byteLength(extname(name)) <= MAX_EXTENSION_BYTES ? extname(name) : "";
  const stem = [...headOf(name.slice(0, name.length - extension.length), MAX_CHARACTERS - extension.length)];
  while (Buffer.byteLength(stem.join("") + extension) > MAX_BYTES) stem.pop();
  return stem.join("") + extension;
}
