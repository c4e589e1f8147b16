// How text, code and addresses are written so that Markdown reads them back as they were.

export function escapeText(text: string): string {
  return text
    .replace(/[\\`*_[\]<>|]/g, "\\$&")
    .replace(/^(\s*)(#+|[+-])(?=\s)/gm, "$1\\$2")
    .replace(/^(\s*\d+)\.(?=\s)/gm, "$1\\.");
}

/** A value between double quotes, on one line. */
export function escapeAttribute(value: string): string {
  return value
    .replace(/\r\n?/g, "\n")
    .replaceAll("&", "&amp;")
    .replaceAll('"', "&quot;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll("\n", "&#10;");
}

export function linkDestination(address: string): string {
  return `<${address.replace(/[<>\r\n]/g, encodeURIComponent)}>`;
}

export function inlineCode(text: string): string {
  if (!text.includes("`")) return `\`${text}\``;
  const fence = "`".repeat(longestRun(text, /`+/g) + 1);
  return `${fence} ${text} ${fence}`;
}

/** Longer than every run of backticks in the code, so that nothing in it ends the block. */
export function codeFence(code: string): string {
  return "`".repeat(Math.max(3, longestRun(code, /`{3,}/g) + 1));
}

function longestRun(text: string, runs: RegExp): number {
  return Math.max(0, ...(text.match(runs) ?? []).map((run) => run.length));
}
