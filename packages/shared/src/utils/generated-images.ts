// How the result of a tool names the files of the pictures that it brings. Pages show the pictures, never the marker.
import { isRecord } from "./is-record.ts";

export const IMAGE_GENERATION_TOOL = "mcp__velmora_image__generate_image";

export interface GeneratedImage {
  /** Below the attachments folder, or a whole path. */
  localPath: string;
  filename: string;
  mediaType: string;
  /** For the model. */
  hint?: string;
}

const MARKER_START = "[VELMORA_IMAGE_ATTACHMENT:";
/** Also matches a marker at the end that is still being streamed. */
const MARKER = /\[VELMORA_IMAGE_ATTACHMENT:(?:(\{[^\n{}]*\})\]\n?|[^\n\]]*(?:\]\n?|$))/g;

export function formatImageMarker({ localPath, filename, mediaType, hint }: GeneratedImage): string {
  return `${MARKER_START}${JSON.stringify({ localPath, filename, mediaType, hint })}]`;
}

export function withoutImageMarkers(text: string): string {
  return text.includes(MARKER_START) ? text.replace(MARKER, "") : text;
}

export function readImageMarkers(text: string): GeneratedImage[] {
  return [...text.matchAll(MARKER)].flatMap(([, json = ""]) => {
    try {
      const image: unknown = JSON.parse(json);
      return isGeneratedImage(image) ? [image] : [];
    } catch {
      // Not JSON, so this is no marker.
      return [];
    }
  });
}

function isGeneratedImage(value: unknown): value is GeneratedImage {
  return isRecord(value) && ["localPath", "filename", "mediaType"].every((field) => typeof value[field] === "string");
}
