// Recognises paths of files in messages. Agents write them in many forms, some with a line number at the end.

const EXTENSIONS = {
  images: "png jpg jpeg gif webp svg bmp ico",
  videos: "mp4 webm mov",
  text:
    "md markdown json jsonc json5 xml html htm txt log csv yaml yml toml ini env lock ts tsx js jsx mjs cjs py go rs java kt " +
    "swift c h cpp hpp cs sh bash zsh fish css scss less sql rb php diff patch",
  documents: "pdf docx xlsx pptx",
};
const IMAGE_EXTENSIONS = new Set(EXTENSIONS.images.split(" "));
export const PREVIEWABLE_EXTENSIONS: ReadonlySet<string> = new Set(Object.values(EXTENSIONS).join(" ").split(" "));

export interface PathWithLine {
  path: string;
  /** The line number, such as ":12" or ":12:5". May be empty. */
  suffix: string;
}

export function splitLineSuffix(text: string): PathWithLine {
  const trimmed = text.trim();
  const match = /^([\s\S]*?[^:])(:\d+(?::\d+)?)$/.exec(trimmed);
  return match ? { path: match[1]!, suffix: match[2]! } : { path: trimmed, suffix: "" };
}

export function isImagePath(path: string): boolean {
  return IMAGE_EXTENSIONS.has(extensionOf(path));
}

/** A folder with a slash at its end, or a single name in the root folder, doesn't count as a file. */
export function isAbsoluteFilePath(text: string): boolean {
  const { path } = splitLineSuffix(text);
  if (path.startsWith("/")) return /^\/[^/\r\n]+\/[^\r\n]+$/.test(path) && (!path.endsWith("/") || path.includes("."));
  return /^(?:[A-Za-z]:[/\\]|\\\\[^/\\]+[/\\][^/\\]+)/.test(path);
}

/** Strict, because most inline code isn't a path. */
export function isRelativeFilePath(text: string): boolean {
  const { path } = splitLineSuffix(text);
  const isHidden = path.startsWith(".") && !/[/\\]/.test(path);
  return text.trim().length >= 3 && /^[\w./@\\-]+$/.test(path) && !isHidden && isPreviewable(path);
}

/** For the targets of links and pictures. */
export function isRelativeFileLink(target: string): boolean {
  return isRelativeLink(target) && isPreviewable(splitLineSuffix(target).path);
}

/** Whether the target is neither a web address nor a place in the same text. */
export function isRelativeLink(target: string): boolean {
  const { path } = splitLineSuffix(target);
  const leadsElsewhere = /^(?:[a-z][a-z0-9+.-]*:|\/\/|#)/i.test(path);
  return target.trim().length >= 3 && !leadsElsewhere && !/[\r\n\0]/.test(path);
}

function isPreviewable(path: string): boolean {
  return PREVIEWABLE_EXTENSIONS.has(extensionOf(path));
}

function extensionOf(path: string): string {
  return path.slice(path.lastIndexOf(".") + 1).toLowerCase();
}

/** The last part of a path, with both kinds of slashes. Empty if the path ends with one. */
export function lastSegment(path: string): string {
  return path.split(/[/\\]/).at(-1)!;
}
