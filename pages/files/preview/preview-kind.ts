// Determines from its name how a file is shown.
import { getPathExtension } from "../../rules/paths.ts";

export type PreviewKind = keyof typeof EXTENSIONS | "code";

const EXTENSIONS = {
  markdown: "md markdown",
  text: "txt text log",
  pdf: "pdf",
  word: "docx rtf",
  office: "xlsx pptx",
  unsupported: "doc xls ppt",
  image: "png jpg jpeg gif webp svg bmp ico",
  video: "mp4 webm mov m4v",
  web: "html htm",
};

/** Longer texts are shown without highlighting, and only up to this length. */
export const MAX_PREVIEW_TEXT_CHARS = 500_000;

/** SVG files are text. */
export const isBinaryName = (filePath: string): boolean =>
  ["pdf", "word", "office", "unsupported", "image", "video"].includes(getPreviewKind(filePath)) &&
  !/\.svg$/i.test(filePath);

export function getPreviewKind(filePath: string): PreviewKind {
  const extension = /\.[^./\\]+$/.test(filePath) ? getPathExtension(filePath) : "";
  const [kind = "code"] = Object.entries(EXTENSIONS).find(([, all]) => all.split(" ").includes(extension)) ?? [];
  return kind as PreviewKind;
}
