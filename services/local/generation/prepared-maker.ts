// For tests, which have no network: every picture is the same blue one, and every video is ready at once.
import type { Maker, VideoReport } from "./makers.ts";

export const PREPARED_PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAGAAAABAAQMAAADf+uBNAAAAA1BMVEV8xP94BVEpAAAACXBIWXMAAAPoAAAD6AG1e1JrAAAAEElEQVQokWNgGAWjYBSQCwADQAABLtWmQAAAAABJRU5ErkJggg==",
  "base64",
);
/** The boxes of an MP4 without a frame. */
export const PREPARED_VIDEO = Buffer.from("\0\0\0\x18ftypisom\0\0\x02\0isommp41\0\0\0\x08mdat", "latin1");

const READY: VideoReport = { providerJob: "prepared", status: "completed" };

export const PREPARED_MAKER: Maker = {
  makePicture: async () => [PREPARED_PICTURE],
  orderVideo: async () => READY,
  askAboutVideo: async () => READY,
  fetchVideo: async () => [PREPARED_VIDEO],
};
