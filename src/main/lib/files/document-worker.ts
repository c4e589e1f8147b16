// The thread that takes the text out of one document. It is ended after its answer.
import { readFile } from "node:fs/promises";
import { parentPort, workerData } from "node:worker_threads";
import { documentText } from "@velmora/documents/text.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";

export interface DocumentJob {
  path: string;
  extension: string;
}

/** No text if the file is no document after all. */
export type DocumentReply = { text?: string } | { error: string };

const IN_USE = ["EBUSY", "EACCES", "EPERM"];

async function read({ path, extension }: DocumentJob): Promise<DocumentReply> {
  try {
    return { text: await documentText(await readFile(path), extension) };
  } catch (error) {
    const isInUse = IN_USE.includes((error as NodeJS.ErrnoException).code ?? "");
    return { error: isInUse ? "文件正被其他程序打开，或没有读取权限。请用户关闭它后重试" : errorMessage(error) };
  }
}

parentPort?.postMessage(await read(workerData as DocumentJob));
