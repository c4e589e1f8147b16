// The thread that takes the text out of one document. The core ends it after its answer.
import { readFileSync } from "node:fs";
import { parentPort, workerData } from "node:worker_threads";
import { documentText } from "@velmora/documents/text.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";

export interface DocumentJob {
  path: string;
  extension: string;
}

/** No text if the file is no document after all. */
export type DocumentReply = { text?: string } | { error: string };

const { path, extension } = workerData as DocumentJob;
const reply = await documentText(readFileSync(path), extension).then(
  (text): DocumentReply => ({ text }),
  (error): DocumentReply => ({ error: errorMessage(error) }),
);
parentPort?.postMessage(reply);
