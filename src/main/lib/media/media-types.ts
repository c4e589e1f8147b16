// The types of pictures and videos that models and tools in the cloud accept.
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

/** Returns ".png" for unknown types. */
export function extensionOf(mediaType: string): string {
  return Object.keys(MEDIA_TYPES).find((extension) => MEDIA_TYPES[extension] === mediaType) ?? ".png";
}
