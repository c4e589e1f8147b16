import sharp from "sharp";
import { expect, test } from "vitest";
import type { Message } from "../agent-loop/agent-loop.ts";
import { createPictureCheck } from "./usable-pictures.ts";

test("a small photo leaves upright, and one that is so already stays as it is", async () => {
  const photo = sharp({ create: { width: 40, height: 20, channels: 3, background: "red" } }).jpeg();
  const [lying, upright] = await Promise.all(
    [6, 1].map(async (orientation) =>
      (await photo.clone().withMetadata({ orientation }).toBuffer()).toString("base64"),
    ),
  );
  const content = [lying, upright].map((data) => ({ type: "image" as const, data: data!, mimeType: "image/jpeg" }));
  const message: Message = { role: "user", content, timestamp: 1 };
  const [sent] = await createPictureCheck({ sessionId: "s" }).apply([message]);
  const [turned, same] = sent!.content as typeof content;
  const { width, height, orientation } = await sharp(Buffer.from(turned!.data, "base64")).metadata();
  expect([width, height, orientation]).toEqual([20, 40, undefined]);
  expect(same).toBe(content[1]);
});
