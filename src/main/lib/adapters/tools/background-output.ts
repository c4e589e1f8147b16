// Lets processes that a command leaves behind live on, such as the server of "npm run dev &". Their output would
// otherwise go to this process, which would wait for it, and they would end when nobody reads it any more.
import { existsSync } from "node:fs";
import { mkdtemp, open, readdir, rm, stat, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { BashOperations } from "../../agent-loop/agent-loop.ts";

const READ_MS = 100;
/** How long the last output may take after the command itself has ended. */
const LAST_OUTPUT_MS = 300;
const CHUNK_BYTES = 64 * 1024;
const PREFIX = "velmora-command-";
const LOG = "output.log";
/** Made when the last process that could write has ended. */
const END = "end";
/** Made when the command has ended before that. From then on, only the latest output is kept. */
const LEFT = "left";
const MOST_KEPT_BYTES = 10_000_000;
const KEPT_BYTES = 1_000_000;
const DAY_MS = 86_400_000;

/** The output goes to a file through a process of its own, which ends with the last one that can still write. */
export function withBackgroundOutput(operations: BashOperations): BashOperations {
  return {
    async exec(command, cwd, { onData, ...options }) {
      const folder = await makeFolder();
      // Commands must work all the same if the disk is full, since they may free it.
      if (!folder) return operations.exec(command, cwd, { onData, ...options });
      const [log, end] = [join(folder, LOG), join(folder, END)];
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
        const running = operations.exec(redirect(command, folder), cwd, { ...options, onData });
        const result = await running.finally(async () => {
          const deadline = Date.now() + LAST_OUTPUT_MS;
          while (!existsSync(end) && Date.now() < deadline) await pause(5);
          ended.abort();
          await reading;
          await read();
        });
        // The command may have emptied the temporary folder.
        isLeftRunning = !existsSync(end) && existsSync(log);
        if (isLeftRunning) {
          await limitOutputs(folder);
          onData(Buffer.from(`\n[后台进程仍在运行，之后的输出写入 ${log}]\n`));
        }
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
    folder = await mkdtemp(join(tmpdir(), PREFIX));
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

/**
 * From now on, only the latest output in `folder` is kept. Outputs of earlier commands are removed a day after the end of
 * their process, since nobody needs them any more; if that wasn't noted, after a month of silence.
 */
async function limitOutputs(folder: string): Promise<void> {
  const isOlder = async (file: string, ms: number) => {
    const info = await stat(file).catch(() => undefined);
    return info !== undefined && Date.now() - info.mtimeMs > ms;
  };
  try {
    await writeFile(join(folder, LEFT), "");
    for (const name of (await readdir(tmpdir())).filter((entry) => entry.startsWith(PREFIX))) {
      const earlier = join(tmpdir(), name);
      const isOld = (await isOlder(join(earlier, END), DAY_MS)) || (await isOlder(join(earlier, LOG), 30 * DAY_MS));
      if (isOld) await rm(earlier, { recursive: true, force: true });
    }
  } catch (error) {
    console.warn("[命令] 无法限制或删除后台输出:", error);
  }
}

async function readUntil(end: AbortSignal, read: () => Promise<void>): Promise<void> {
  while (!end.aborted) {
    await read();
    await pause(READ_MS, undefined, { signal: end }).catch(() => {});
  }
}

/** Another shell that Bash, which may stand in for it, runs the command as it is. */
function redirect(command: string, folder: string): string {
  const at = (name: string) => quote(join(folder, name));
  const [log, end, left, latest] = [at(LOG), at(END), at(LEFT), at("latest")];
  // "dd" says how many whole and partial pieces it has read, such as "198+2 records in": fewer mean that there will be no
  // more. If the file can't take them, "cat" does, so that nobody who writes has to wait.
  const write = `exec > /dev/null 2>&1
while said=$(LC_ALL=C dd bs=${CHUNK_BYTES} count=200 2>&1 >&9); do
  said=\${said%% records in*}
  [ $((\${said##*[!0-9+]})) = 200 ] || break
  if [ -e ${left} ] && [ $(wc -c < ${log}) -gt ${MOST_KEPT_BYTES} ]; then
    tail -c ${KEPT_BYTES} ${log} > ${latest}; cat ${latest} > ${log}
  fi
done
cat; : > ${end}`;
  // The file is opened before the command begins, which may remove it at once.
  const toFile = `exec 9>> ${log}; exec > >(${write}) 2>&1 9>&-`;
  // The command gets a new shell, since "wait" would otherwise wait for the process that writes the file.
  return `if [ -n "$BASH_VERSION" ]; then eval ${quote(toFile)}; else : > ${quote(end)}; fi\nexec "\${BASH:-sh}" -c ${quote(command)}`;
}

function quote(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
