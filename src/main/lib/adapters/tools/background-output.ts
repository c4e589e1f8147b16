// Lets processes that a command leaves behind live on, such as the server of "npm run dev &". Their output would
// otherwise go to this process, which would wait for it, and they would end when nobody reads it any more.
import { existsSync } from "node:fs";
import { mkdtemp, open, rm, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { BashOperations } from "../../agent-loop/agent-loop.ts";

const READ_MS = 100;
/** How long the last output may take after the command itself has ended. */
const LAST_OUTPUT_MS = 300;
const CHUNK_BYTES = 64 * 1024;
const LOG = "output.log";

/** The output goes to a file through a process of its own, which ends with the last one that can still write. */
export function withBackgroundOutput(operations: BashOperations): BashOperations {
  return {
    async exec(command, cwd, { onData, ...options }) {
      const folder = await makeFolder();
      // Commands must work all the same if the disk is full, since they may free it.
      if (!folder) return operations.exec(command, cwd, { onData, ...options });
      const [log, end] = [join(folder, LOG), join(folder, "end")];
      await using file = await open(log);
      let position = 0;
      async function read(): Promise<void> {
        for (;;) {
          const { bytesRead, buffer } = await file.read(Buffer.alloc(CHUNK_BYTES), 0, CHUNK_BYTES, position);
          if (bytesRead === 0) return;
          position += bytesRead;
          onData(buffer.subarray(0, bytesRead));
        }
      }

      const ended = new AbortController();
      const reading = readUntil(ended.signal, read);
      let isLeftRunning = false;
      try {
        const running = operations.exec(redirect(command, log, end), cwd, { ...options, onData });
        const result = await running.finally(async () => {
          const deadline = Date.now() + LAST_OUTPUT_MS;
          while (!existsSync(end) && Date.now() < deadline) await pause(5);
          ended.abort();
          await reading;
          await read();
        });
        isLeftRunning = !existsSync(end);
        if (isLeftRunning) onData(Buffer.from(`\n[后台进程仍在运行，之后的输出写入 ${log}]\n`));
        return result;
      } finally {
        if (!isLeftRunning) await rm(folder, { recursive: true, force: true });
      }
    },
  };
}

/** Returns undefined if there is no room for any output. */
async function makeFolder(): Promise<string | undefined> {
  let folder: string | undefined;
  try {
    folder = await mkdtemp(join(tmpdir(), "velmora-command-"));
    const log = join(folder, LOG);
    await writeFile(log, Buffer.alloc(CHUNK_BYTES));
    await truncate(log);
    return folder;
  } catch (error) {
    console.warn("[命令] 输出不能写入临时文件:", error);
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {});
    return undefined;
  }
}

async function readUntil(end: AbortSignal, read: () => Promise<void>): Promise<void> {
  while (!end.aborted) {
    await read();
    await pause(READ_MS, undefined, { signal: end }).catch(() => {});
  }
}

/** Another shell that Bash, which may stand in for it, runs the command as it is. */
function redirect(command: string, log: string, end: string): string {
  const write = `exec > /dev/null 2>&1; cat >> ${quote(log)} || cat; : > ${quote(end)}`;
  const toFile = `exec > >(${write}) 2>&1`;
  // The command gets a new shell, since "wait" would otherwise wait for the process that writes the file.
  return `if [ -n "$BASH_VERSION" ]; then eval ${quote(toFile)}; else : > ${quote(end)}; fi\nexec "\${BASH:-sh}" -c ${quote(command)}`;
}

function quote(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
