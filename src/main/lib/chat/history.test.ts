import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import { saveAttachment } from "../files/attachments.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { readPictures } from "./history.ts";

test("a photo leaves upright, and what can't be opened as it is", async () => {
  const { remove } = useTestDataRoot();
  onTestFinished(remove);
  const lying = sharp({ create: { width: 40, height: 20, channels: 3, background: "red" } });
  const photo = await lying.jpeg().withMetadata({ orientation: 6 }).toBuffer();
  const attachments = [photo.toString("base64"), "AAAA"].map(
    (data) => saveAttachment({ conversationId: "c", filename: "a.jpg", mediaType: "image/jpeg", data }).attachment,
  );
  const [upright, broken] = await readPictures(attachments);
  expect(await sharp(Buffer.from(upright!.data, "base64")).metadata()).toMatchObject({ width: 20, height: 40 });
  expect(broken).toEqual({ mediaType: "image/jpeg", data: "AAAA" });
});
