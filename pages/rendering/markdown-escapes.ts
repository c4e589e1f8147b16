// Writes text, code and addresses in such a way that they stay the same when they are read as Markdown.

export function escapeText(text: string): string {
  return text
    .replace(/[\\`*_[\]<>|]/g, "\\$&")
    .replace(/^(\s*)(#+|[+-])(?=\s)/gm, "$1\\$2")
    .replace(/^(\s*\d+)\.(?=\s)/gm, "$1\\.");
}

const ENTITY_START = /&(?=#?\w+;)/g;
/** Escapes the colon of "A:\$20", which would be read as the beginning of a path on a drive. */
export const escapeLikeDrive = (escaped: string): string => escaped.replace(/\b([A-Za-z]):(?=\\[^\\])/g, "$1\\:");

/**
 * Escapes all characters that could have a meaning in Markdown. In a table cell, "|" isn't escaped here, because the
 * cell's writer does it.
 */
export function escapeStoredText(text: string, isInCell: boolean): string {
  return escapeLikeDrive(text.replace(isInCell ? /[\\`*_[\]<>~$]/g : /[\\`*_[\]<>~$|]/g, "\\$&"))
    .replace(ENTITY_START, "\\&")
    .replace(/^(\s*)([#+=-])/, "$1\\$2")
    .replace(/^(\s*\d+)([.)])(?=\s|$)/, "$1\\$2")
    .replace(/(?<=\s)#+\s*$/, "\\$&")
    .replaceAll("\n", " ");
}

/** Escapes a value for an HTML attribute in double quotes, on a single line. */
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

/** Returns the part of a link or picture between the parentheses. Backslashes and entities are escaped. */
export function linkTarget(address: string, title: string): string {
  const guard = (text: string) => text.replace(/\\(?=[!-/:-@[-`{-~]|$)/g, "\\\\").replace(ENTITY_START, "\\&");
  return linkDestination(guard(address)) + (title && ` "${guard(title).replaceAll('"', '\\"')}"`);
}

const optionalAttribute = (name: string, value = "") => value && ` ${name}="${escapeAttribute(value)}"`;

export function imageTag({
  src,
  alt,
  width,
  title,
}: {
  src: string;
  alt: string;
  width: number;
  title: string;
}): string {
  return `<img src="${escapeAttribute(src)}" alt="${escapeAttribute(alt)}" width="${width}"${optionalAttribute("title", title)}>`;
}

export function videoTag({ src, poster, title }: { src: string; poster?: string; title: string }): string {
  const more = optionalAttribute("poster", poster) + optionalAttribute("title", title);
  return `<video controls src="${escapeAttribute(src)}"${more}></video>`;
}

export function inlineCode(text: string): string {
  if (!text.includes("`")) return `\`${text}\``;
  const fence = "`".repeat(longestRun(text, /`+/g) + 1);
  return `${fence} ${text} ${fence}`;
}

/** A fence that is longer than all sequences of backticks in the code, so that none of them ends the block. */
export function codeFence(code: string): string {
  return "`".repeat(Math.max(3, longestRun(code, /`{3,}/g) + 1));
}

function longestRun(text: string, runs: RegExp): number {
  return Math.max(0, ...(text.match(runs) ?? []).map((run) => run.length));
}
