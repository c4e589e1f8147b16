// Which pieces of a message name a file. Agents write paths in many forms, some with a line number behind.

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
  /** Such as ":12" or ":12:5"; empty without one. */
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

/** A bare folder, or a single name below the root, is none. */
export function isAbsoluteFilePath(text: string): boolean {
  const { path } = splitLineSuffix(text);
  if (path.startsWith("/")) return /^\/[^/\r\n]+\/[^\r\n]+$/.test(path) && (!path.endsWith("/") || path.includes("."));
  return /^(?:[A-Za-z]:[/\\]|\\\\[^/\\]+[/\\][^/\\]+)/.test(path);
}

/** Strict, for inline code: most of what stands there is no file. */
export function isRelativeFilePath(text: string): boolean {
  const { path } = splitLineSuffix(text);
  const isHidden = path.startsWith(".") && !/[/\\]/.test(path);
  return text.trim().length >= 3 && /^[\w./@\\-]+$/.test(path) && !isHidden && isPreviewable(path);
}

/** For the targets of links and pictures. */
export function isRelativeFileLink(target: string): boolean {
  return isRelativeLink(target) && isPreviewable(splitLineSuffix(target).path);
}

/** Leads neither to the web nor to another place of the text. */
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

/** The last part of a path with either slash; empty when the path ends in one. */
export function lastSegment(path: string): string {
  return path.split(/[/\\]/).at(-1)!;
}
