// Keeps the service on one port, because stored logins belong to its address. If another program uses the port, the
// service must not choose another one itself, and no login may be sent to that program. So a running service proves its
// identity with a key from the data folder. People can choose another port in "service.json".
import { createHmac, randomBytes, randomInt, timingSafeEqual } from "node:crypto";
import { existsSync, linkSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { Agent, get, type Server } from "node:http";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import * as z from "zod";

/** Systems don't use these ports for outgoing connections. */
const FIRST_PORT = 20_000;
const LAST_PORT = 29_999;

const instanceSchema = z.object({ port: z.int().min(1).max(65_535), key: z.string().min(32) });
export type Instance = z.output<typeof instanceSchema>;

/** There is already a service for this data folder. */
export class AlreadyRunning extends Error {
  readonly origin: string;

  constructor(origin: string) {
    super(`本机服务已在 ${origin} 运行`);
    this.origin = origin;
  }
}

export function originOf({ port }: Instance): string {
  return `http://127.0.0.1:${port}`;
}

/** Listens on the port of the data folder, which is chosen at the first start. */
export async function listenAsInstance(server: Server, dataDir: string): Promise<Instance> {
  const file = join(dataDir, "service.json");
  let hasBeenSilent = false;
  for (;;) {
    const known = readInstance(file);
    const instance = known ?? drawInstance();
    if (await listen(server, instance.port)) {
      if (known || keepInstance(file, instance)) {
        keepInstance(copyOf(file), instance);
        return instance;
      }
      // Another process was faster at the first start, so its port is used.
      await new Promise((resolve) => server.close(resolve));
    } else if (known) {
      const neighbour = await findNeighbour(known);
      if (neighbour === "ours") throw new AlreadyRunning(originOf(known));
      // The other service may have ended between the two checks, so this tries once more.
      if (neighbour === "silent" && !hasBeenSilent) {
        hasBeenSilent = true;
        continue;
      }
      throw new Error(
        `端口 ${known.port} 被其他程序占用，或被 Windows 留给了 Hyper-V、WSL 或 Docker，本机服务无法启动。请关闭占用该端口的程序后重试；或者在 ${file} 中把 port 改成另一个端口，账号和数据不变，只需重新登录。`,
      );
    }
  }
}

const copyOf = (file: string) => `${file}.bak`;

/** If the file is damaged or missing, its copy is used, since all logins depend on the port. */
function readInstance(file: string): Instance | undefined {
  const [main, copy] = [readRecord(file), readRecord(copyOf(file))];
  const instance = [main, copy].find((record) => typeof record === "object");
  if (!instance) {
    if (!main && !copy) return undefined;
    throw new Error(
      `无法读取本机服务的端口记录 ${file}。请从备份恢复这个文件；或者删除它和 ${copyOf(file)}，账号和数据会保留，只需重新登录。`,
    );
  }
  for (const [path, record] of [[file, main] as const, [copyOf(file), copy] as const]) {
    if (record === "damaged") renameSync(path, `${path}.corrupt-${Date.now()}`);
  }
  if (instance !== main) keepInstance(file, instance);
  return instance;
}

function readRecord(file: string): Instance | "damaged" | undefined {
  if (!existsSync(file)) return undefined;
  const text = readFileSync(file, "utf8");
  try {
    return instanceSchema.parse(JSON.parse(text));
  } catch {
    return "damaged";
  }
}

export const drawPort = () => randomInt(FIRST_PORT, LAST_PORT + 1);

function drawInstance(): Instance {
  return { port: drawPort(), key: randomBytes(32).toString("hex") };
}

/** Returns false if there is already a file. It is created as a link, so that it is complete from the beginning. */
function keepInstance(file: string, instance: Instance): boolean {
  const temporary = `${file}.${process.pid}.tmp`;
  try {
    writeFileSync(temporary, JSON.stringify(instance), { mode: 0o600 });
    linkSync(temporary, file);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  } finally {
    rmSync(temporary, { force: true });
  }
}

/** Returns false if the port is in use. */
export function listen(server: Server, port: number): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const onError = (error: NodeJS.ErrnoException) => {
      server.off("listening", onListening);
      // Windows reports this for ports that are reserved for Hyper-V, WSL or Docker.
      if (error.code === "EADDRINUSE" || error.code === "EACCES") resolve(false);
      else reject(error);
    };
    const onListening = () => {
      server.off("error", onError);
      resolve(true);
    };
    server.once("error", onError);
    server.once("listening", onListening);
    server.listen(port, "127.0.0.1");
  });
}

// --- The proof -------------------------------------------------------------------------------------------------------

/** The answer of `GET /health` to a challenge. */
export function proofFor({ key }: Instance, challenge: string): string {
  return createHmac("sha256", key).update(challenge).digest("hex");
}

const PROOF_TIMEOUT_MS = 5_000;

/** Finds out who uses the port. */
async function findNeighbour(instance: Instance): Promise<"ours" | "foreign" | "silent"> {
  const challenge = randomBytes(32).toString("hex");
  const expected = Buffer.from(proofFor(instance, challenge));
  try {
    const given = Buffer.from(await askForProof(`${originOf(instance)}/health?challenge=${challenge}`));
    return given.length === expected.length && timingSafeEqual(given, expected) ? "ours" : "foreign";
  } catch {
    return "silent";
  }
}

function askForProof(url: string): Promise<string> {
  return new Promise((resolve, reject) => {
    // With its own agent, since the global one may use a proxy.
    const options = { agent: new Agent(), signal: AbortSignal.timeout(PROOF_TIMEOUT_MS) };
    get(url, options, (reply) => {
      json(reply).then((body) => resolve(String((body as { proof?: unknown }).proof)), reject);
    }).on("error", reject);
  });
}
