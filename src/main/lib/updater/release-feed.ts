// The list of releases. Text and signature are in one file, so that they always belong together.
import { verify } from "node:crypto";
import * as z from "zod";
import { isVersion } from "./installation.ts";

const signedSchema = z.object({ text: z.string(), signature: z.base64() });

const feedSchema = z.object({
  version: z.custom<string>(isVersion, "版本号必须是三个数字"),
  notes: z.string().optional(),
  /** For each system, such as "win32-x64". Names are relative to the address of the list. */
  files: z.record(z.string(), z.object({ name: z.string(), size: z.int().positive(), sha256: z.hash("sha256") })),
});

export type Feed = z.output<typeof feedSchema>;

/** Checks the signature before the text is parsed. */
export function readFeed(file: unknown, publicKey: string): Feed {
  const { text, signature } = signedSchema.parse(file);
  if (!verify(null, Buffer.from(text), publicKey, Buffer.from(signature, "base64")))
    throw new Error("更新源的签名无效");
  return feedSchema.parse(JSON.parse(text));
}
