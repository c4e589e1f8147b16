// Replaces the pictures in a request by links to the media service. Works for all protocols.
import type { SessionMediaEntry } from "@velmora/shared/types/files.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";
import { pictureTypeOf } from "./image-content-validation.ts";
import { listSessionMedia } from "./media-registry.ts";
import { digestOf, ensureRemoteMedia, fingerprintOf, type RemoteMediaAsset } from "./media-service.ts";
import { extensionOf, mediaTypeOf } from "./media-types.ts";
import { keepPicture } from "./picture-files.ts";
import { type MediaContext, syncMediaBytes } from "./session-media.ts";

const DATA_ADDRESS = /^data:(image\/[^;,]+);base64,/;
const MENTIONS_IMAGES = /"images"\s*:/;

/**
 * For one request, in which each picture is uploaded only once. `isMade` is true for pictures that were only converted
 * for the request, and don't belong to the session.
 */
export function createMediaPayloadTransformer(
  context: MediaContext,
  isMade: (sha256: string) => boolean = () => false,
): (payload: unknown) => Promise<unknown> {
  const { sessionId, dataDir } = context;
  const links = new Map<string, string>();
  /** Read only once, since links that are added later are in `links`. */
  let registered: SessionMediaEntry[] | undefined;

  async function upload(bytes: Buffer<ArrayBuffer>, sha256: string, mediaType: string): Promise<RemoteMediaAsset> {
    if (isMade(sha256)) {
      const content = { ...fingerprintOf(bytes), body: bytes };
      return ensureRemoteMedia(context, content, mediaType, sha256 + extensionOf(mediaType));
    }
    registered ??= listSessionMedia(sessionId, dataDir);
    const entry = registered.find((known) => known.sha256 === sha256);
    const file = keepPicture(bytes, sha256, mediaType, entry, dataDir);
    return syncMediaBytes(context, file, mediaTypeOf(file) ?? mediaType, bytes);
  }

  async function linkTo(data: string, mediaType: string): Promise<string> {
    const bytes = Buffer.from(data, "base64");
    const sha256 = digestOf(bytes);
    let link = links.get(sha256);
    if (!link) {
      link = (await upload(bytes, sha256, mediaType)).url;
      links.set(sha256, link);
    }
    return link;
  }

  async function replaceAddress(address: string): Promise<string> {
    const [start, mediaType] = DATA_ADDRESS.exec(address) ?? [];
    return start && mediaType ? linkTo(address.slice(start.length), mediaType) : address;
  }

  async function replaceListed(image: unknown): Promise<unknown> {
    if (typeof image !== "string" || image.startsWith("https://")) return transform(image);
    if (DATA_ADDRESS.test(image)) return replaceAddress(image);
    // Some tools expect base64 without a data address.
    const mediaType = pictureTypeOf(image);
    return mediaType ? linkTo(image, mediaType) : image;
  }

  /** Texts that contain no pictures or aren't JSON stay as they are. */
  async function replaceArguments(text: string): Promise<string> {
    const value = parseJson(text);
    if (value === undefined) return text;
    const changed = JSON.stringify(await transform(value));
    return changed === JSON.stringify(value) ? text : changed;
  }

  async function transformMember(name: string, value: unknown): Promise<unknown> {
    if (name === "images" && Array.isArray(value)) return inOrder(value, replaceListed);
    if (typeof value !== "string") return transform(value);
    if (name === "url" || name === "image_url") return replaceAddress(value);
    return name === "arguments" && MENTIONS_IMAGES.test(value) ? replaceArguments(value) : value;
  }

  async function transform(value: unknown): Promise<unknown> {
    if (Array.isArray(value)) return inOrder(value, transform);
    if (!isRecord(value)) return value;
    const { type, source } = value;
    if (type === "image" && isRecord(source) && source.type === "base64") {
      const { data, media_type } = source;
      if (typeof data === "string" && typeof media_type === "string") {
        return { ...value, source: { type: "url", url: await linkTo(data, media_type) } };
      }
    }
    const members = Object.entries(value);
    return Object.fromEntries(
      await inOrder(members, async ([name, member]) => [name, await transformMember(name, member)]),
    );
  }

  return async (payload) => (isWithoutPictures(payload) ? payload : transform(payload));
}

/** Long parts of the request that stay the same during a run and contain no pictures. */
const DECLARATIONS: readonly string[] = ["tools", "system", "instructions"];

/** A quick test that spares most requests the slow way through all their values. */
function isWithoutPictures(payload: unknown): boolean {
  const said = isRecord(payload) ? Object.entries(payload).filter(([name]) => !DECLARATIONS.includes(name)) : [];
  return !said.some(([name, member]) => mayHoldPictures(member, name));
}

function mayHoldPictures(value: unknown, name?: string): boolean {
  if (typeof value === "string") {
    return name === "arguments" ? MENTIONS_IMAGES.test(value) : value.startsWith("data:image/");
  }
  if (Array.isArray(value)) return name === "images" || value.some((item) => mayHoldPictures(item));
  if (!isRecord(value)) return false;
  return value.type === "base64" || Object.entries(value).some(([key, member]) => mayHoldPictures(member, key));
}

/** One after another, so that not all pictures are uploaded at the same time. */
async function inOrder<Item, Result>(items: Item[], change: (item: Item) => Promise<Result>): Promise<Result[]> {
  const changed: Result[] = [];
  for (const item of items) changed.push(await change(item));
  return changed;
}
