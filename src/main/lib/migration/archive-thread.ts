// Archives are written and unpacked in a thread of their own: the core goes on meanwhile, however many files there are.
import { Worker } from "node:worker_threads";
import type { ArchiveReply, ArchiveTask, ArchiveWork } from "./archive-worker.ts";
import { noteUnfinishedArchive } from "./unfinished-archives.ts";

/** Ask for one thing at a time, and dispose of it at the end. */
export class ArchiveThread {
  readonly #worker = new Worker(new URL("./archive-worker.ts", import.meta.url));
  #asked: PromiseWithResolvers<unknown> | undefined;
  /** Why the thread has ended before its time. */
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

/** `add` puts the archive together. When anything fails, what was written is removed, and the path stays as it was. */
export async function writeArchive(outputPath: string, add: (thread: ArchiveThread) => Promise<void>): Promise<void> {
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
    // Only a broken thread refuses. What it has left goes with the program's end.
    await end("abort");
    throw error;
  }
}
