// Which files count as pictures and videos that a model or a cloud tool can be given.
import { extname } from "node:path";

const MEDIA_TYPES: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".gif": "image/gif",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
};

export function mediaTypeOf(path: string): string | undefined {
  const extension = extname(path).toLowerCase();
  return Object.hasOwn(MEDIA_TYPES, extension) ? MEDIA_TYPES[extension] : undefined;
}

/** ".png" for pictures of other types. */
export function extensionOf(mediaType: string): string {
  return Object.keys(MEDIA_TYPES).find((extension) => MEDIA_TYPES[extension] === mediaType) ?? ".png";
}
