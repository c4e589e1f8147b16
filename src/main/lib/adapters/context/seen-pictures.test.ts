import { hash } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { writeCheckpoint } from "../../media/image-checkpoint.ts";
import { remember } from "../../media/media-registry.ts";
import { seenPicturesExtension } from "./seen-pictures.ts";

test("a summary is told what was seen in the pictures of earlier tasks", () => {
  const dataDir = mkdtempSync(join(tmpdir(), "seen-"));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  const place = { sessionId: "s", modelKey: "m", dataDir };
  const picture = (text: string) => ({ type: "image", data: Buffer.from(text).toString("base64") });
  for (const [question, text] of [["记账", "11月"] as const, ["再记", "12月"] as const])
    writeCheckpoint(place, question, {
      version: 1,
      notes: { [hash("sha256", text)]: `合计${text}` },
      pending: [],
      usage: [],
    });

  const id = "11111111-2222-3333-4444-555555555555";
  const fingerprint = { sha256: hash("sha256", "11月"), size: 1 };
  const asset = { id, expires_at: "2030", url: "https://x", url_expires_at: 1 };
  remember(place, join(dataDir, "账单.png"), "image/png", fingerprint, { ...asset, sha256: fingerprint.sha256 });

  const sent = { role: "user", content: `<media_references>素材编号 media:${id}</media_references>` };
  const read = (...texts: string[]) => [{ role: "toolResult", toolCallId: texts[0], content: texts.map(picture) }];
  const preparation = { messagesToSummarize: read("11月", "没看过"), turnPrefixMessages: [...read("12月"), sent] };
  const on = (_: string, handle: (event: object) => void) => handle({ preparation });
  seenPicturesExtension(place)({ on } as never);
  expect(preparation.messagesToSummarize[0]!.content).toEqual([
    { type: "text", text: "[图片里看到的]\n合计11月" },
    picture("没看过"),
  ]);
  expect(JSON.stringify(preparation.turnPrefixMessages)).toMatch(/合计12月.*\[图片 账单.png\]\\n合计11月/);
});
