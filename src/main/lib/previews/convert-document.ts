// Converts Word, Excel and PowerPoint files to HTML. A small file may unpack to any size, so each is converted in a
// thread with limited memory and time. Returns null if that fails, and a text where the reason is known.
import { once } from "node:events";
import { extname } from "node:path";
import { Worker } from "node:worker_threads";
import type { DocumentHtml, OfficePreview } from "@velmora/shared/types/files.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { isSmallEnoughToShow } from "../files/find-file.ts";
import type { ConversionJob, ConversionReply, Converted } from "./conversion-worker.ts";

const TIME_LIMIT_MS = 30_000;
const MEMORY_LIMIT_MB = 1024;
const OFFICE_KINDS: Record<string, OfficePreview["kind"]> = { ".xlsx": "spreadsheet", ".pptx": "presentation" };

export async function convertOfficeToHtml(path: string): Promise<OfficePreview | null> {
  const kind = OFFICE_KINDS[extname(path).toLowerCase()];
  const converted = kind && (await convertDocument(path, kind, "convertOfficeToHtml"));
  return converted ? { resolvedPath: path, kind, ...converted } : null;
}

export async function convertDocxToHtml(path: string): Promise<DocumentHtml | null> {
  const converted = await convertDocument(path, "word", "convertDocxToHtml");
  return converted && { resolvedPath: path, html: converted.html };
}

async function convertDocument(path: string, kind: ConversionJob["kind"], name: string): Promise<Converted | null> {
  if (!(await isSmallEnoughToShow(path))) return null;
  let reply = await convertInThread({ path, kind }, `${name} structured preview`);
  if ("error" in reply && !reply.isBeyondLimit)
    reply = await convertInThread({ path, kind, asText: true }, `${name} text fallback`);
  return "error" in reply ? null : reply;
}

async function convertInThread(job: ConversionJob, step: string): Promise<ConversionReply> {
  const worker = new Worker(new URL("./conversion-worker.ts", import.meta.url), {
    workerData: job,
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB },
  });
  const reply = await once(worker, "message", { signal: AbortSignal.timeout(TIME_LIMIT_MS) }).then(
    ([message]) => message as ConversionReply,
    // The thread only reports an error like this if it has run out of time or memory.
    (error): ConversionReply => ({ error: errorMessage(error), isBeyondLimit: true }),
  );
  // Errors after this point are ignored.
  void worker.on("error", () => {}).terminate();
  if ("error" in reply) console.error(`[file-preview] ${step} failed:`, reply.error);
  return reply;
}
