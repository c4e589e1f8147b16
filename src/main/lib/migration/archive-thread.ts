// Writes and unpacks archives in a thread, so that the core isn't blocked, however many files there are.
import { Worker } from "node:worker_threads";
import { requireDisk } from "../storage/away-disks.ts";
import type { ArchiveReply, ArchiveTask, ArchiveWork } from "./archive-worker.ts";
import { noteUnfinishedArchive } from "./unfinished-archives.ts";

/** Start only one task at a time, and dispose of the thread at the end. */
export class ArchiveThread {
  readonly #worker = new Worker(new URL("./archive-worker.ts", import.meta.url));
  #asked: PromiseWithResolvers<unknown> | undefined;
  /** The error that has ended the thread too early. */
  #failure: unknown;

  constructor() {
    this.#worker.on("message", (reply: ArchiveReply) => {
      if ("result" in reply) this.#asked?.resolve(reply.result);
      else this.#asked?.reject(Object.assign(new Error(reply.message), { code: reply.code }));
    });
    this.#worker.on("error", (error) => {
      this.#failure = error;
      this.#asked?.reject(error);
    });
  }

  async ask<Name extends keyof ArchiveWork>(
    name: Name,
    ...args: Parameters<ArchiveWork[Name]>
  ): Promise<Awaited<ReturnType<ArchiveWork[Name]>>> {
    if (this.#failure) throw this.#failure;
    this.#asked = Promise.withResolvers();
    this.#worker.postMessage({ name, args } satisfies ArchiveTask);
    return (await this.#asked.promise) as Awaited<ReturnType<ArchiveWork[Name]>>;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#worker.terminate();
  }
}

/**
 * `add` fills the archive. If anything fails, the incomplete archive is removed, and the file at the path isn't
 * changed.
 */
export async function writeArchive(outputPath: string, add: (thread: ArchiveThread) => Promise<void>): Promise<void> {
  await requireDisk(outputPath);
  await using thread = new ArchiveThread();
  const noteEnd = noteUnfinishedArchive(await thread.ask("begin", outputPath));
  const end = async (how: "finish" | "abort") => {
    await thread.ask(how);
    noteEnd();
  };
  try {
    await add(thread);
    await end("finish");
  } catch (error) {
    // Fails only if the thread is broken. Its temporary files are removed when the program ends.
    await end("abort");
    throw error;
  }
}
