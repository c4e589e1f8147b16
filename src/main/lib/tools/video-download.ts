// Saves a video while it is being downloaded. The file gets its name only if it is a complete MP4 within the limit.
// Otherwise it is removed.
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../storage/replace-file.ts";

const MAX_VIDEO_BYTES = 256 * 1024 * 1024;
/** The length, "ftyp" and the brand of the first box. */
const HEAD_LENGTH = 12;

export interface VideoDownload {
  /** The id of the video's job. */
  id: string;
  url: string;
  path: string;
  signal: AbortSignal;
}

/** Returns the file's size. */
export async function downloadVideo({ id, url, path, signal }: VideoDownload): Promise<number> {
  const over = new AbortController();
  let size = 0;

  async function* checked(body: AsyncIterable<Uint8Array>) {
    let head = Buffer.alloc(0);
    for await (const part of body) {
      size += part.length;
      if (size > MAX_VIDEO_BYTES) throw new Error(`视频超过 256 MiB，请通过原任务下载：${id}`);
      if (head.length < HEAD_LENGTH) head = Buffer.concat([head, part.subarray(0, HEAD_LENGTH)]);
      yield part;
    }
    if (size < HEAD_LENGTH || head.toString("latin1", 4, 8) !== "ftyp") throw new Error("视频服务返回的文件不是 MP4");
  }

  try {
    const { ok, status, body } = await fetch(url, {
      redirect: "error",
      signal: AbortSignal.any([signal, over.signal]),
    });
    if (!ok || !body) throw new Error(`视频下载失败（${status}），可查询原任务重新下载：${id}`);
    await mkdir(dirname(path), { recursive: true });
    await replaceFile(path, checked(body));
    return size;
  } finally {
    over.abort();
  }
}
