// The local usage log: one line of JSON for each event, and one file for each day. It stays on this machine, and never
// disturbs other work: lines are written in the background, and errors are only counted.
import { randomUUID } from "node:crypto";
import { createReadStream, existsSync } from "node:fs";
import { copyFile, mkdir, open, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { PersonalUsageSnapshot } from "@velmora/shared/types/personal.ts";
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";
import { isSecretName, redactKeys } from "@velmora/shared/utils/secrets.ts";
import { writePrivateAtomic } from "../main/lib/storage/private-file.ts";

/** Part of every record. */
export interface UsageIdentity {
  accountId: number;
  accountScope: string;
  appVersion: string;
  platform: string;
}

const DAY_FILE = /^\d{4}-\d{2}-\d{2}\.jsonl$/;
const LINE_FEED = 0x0a;
const SHOWN_EVENTS = 100;
const PREVIEW_LENGTH = 600;

export class LocalUsageRecords {
  readonly #directory: string;
  readonly #settingsFile: string;
  readonly #identity: UsageIdentity;
  readonly #bootId = randomUUID();
  #enabled = true;
  #writeFailures = 0;
  readonly #inOrder = oneAtATime();
  /** The file whose last line is known to be complete. */
  #wholeFile: string | undefined;

  constructor(directory: string, identity: UsageIdentity) {
    this.#directory = directory;
    this.#settingsFile = join(directory, "settings.json");
    this.#identity = identity;
  }

  /** Fails if the setting can't be read, since nobody who has switched the log off may be recorded. */
  async initialize(): Promise<void> {
    await mkdir(this.#directory, { recursive: true, mode: 0o700 });
    if (!existsSync(this.#settingsFile)) return;
    this.#enabled = JSON.parse(await readFile(this.#settingsFile, "utf8")).enabled !== false;
  }

  /** Doesn't wait for the write. The line is built at once, since callers may change the objects afterwards. */
  record(type: string, data: unknown = {}, sessionId?: string): void {
    if (!this.#enabled) return;
    const countFailure = () => this.#writeFailures++;
    try {
      const line = JSON.stringify({
        schemaVersion: 1,
        eventId: randomUUID(),
        bootId: this.#bootId,
        ...this.#identity,
        recordedAt: new Date().toISOString(),
        type,
        sessionId,
        data: sanitizeUsageData(data),
      });
      const file = this.file(localDate());
      void this.#inOrder(() => this.#append(file, line).catch(countFailure));
    } catch {
      countFailure();
    }
  }

  flush(): Promise<void> {
    return this.#inOrder(() => {});
  }

  async setEnabled(enabled: boolean): Promise<void> {
    writePrivateAtomic(this.#settingsFile, JSON.stringify({ enabled }));
    this.#enabled = enabled;
    await this.flush();
  }

  file(date: string): string {
    const name = `${date}.jsonl`;
    if (!DAY_FILE.test(name)) throw new Error("记录日期无效");
    return join(this.#directory, name);
  }

  /** Reads the given day, or else the latest one with records, or today. */
  async snapshot(requested?: string): Promise<PersonalUsageSnapshot> {
    await this.flush();
    const names = (await readdir(this.#directory)).filter((name) => DAY_FILE.test(name));
    const dates = names.map((name) => name.slice(0, 10)).sort((a, b) => b.localeCompare(a));
    const date = requested ?? dates[0] ?? localDate();
    const file = this.file(date);
    const day = await summarize(dates.includes(date) ? readLines(file) : []);
    return { enabled: this.#enabled, uploadEnabled: false, dates, date, ...day, writeFailures: this.#writeFailures };
  }

  exportDate(date: string, destination: string): Promise<void> {
    return this.#inOrder(() => copyFile(this.file(date), destination));
  }

  clearDate(date: string): Promise<void> {
    return this.#inOrder(() => rm(this.file(date), { force: true }));
  }

  /** After a crash or on a full disk, the last line may be incomplete. The new one must not be joined to it. */
  async #append(file: string, line: string): Promise<void> {
    const isKnownWhole = this.#wholeFile === file;
    this.#wholeFile = undefined;
    await using handle = await open(file, "a+", 0o600);
    const size = isKnownWhole ? 0 : (await handle.stat()).size;
    const isTorn = size > 0 && (await handle.read(Buffer.alloc(1), 0, 1, size - 1)).buffer[0] !== LINE_FEED;
    await handle.appendFile(`${isTorn ? "\n" : ""}${line}\n`);
    this.#wholeFile = file;
  }
}

/** The date in the form of the files' names. */
export function localDate(now = new Date()): string {
  const twoDigits = (number: number) => String(number).padStart(2, "0");
  return `${now.getFullYear()}-${twoDigits(now.getMonth() + 1)}-${twoDigits(now.getDate())}`;
}

// --- What is left out ------------------------------------------------------------------------------------------------

const NO_PICTURE = "[图片已省略]";
const HIDDEN = "[已隐藏]";
const PICTURE_TYPES: readonly unknown[] = ["image", "image_url", "input_image", "output_image"];

/** Returns a copy without pictures and secrets. */
export function sanitizeUsageData(value: unknown): unknown {
  if (typeof value === "string") {
    const text = value.replace(/data:image\/[^\s"'<>]*/gi, NO_PICTURE);
    return redactKeys(text.replace(/Bearer\s+[\w.~+/=-]+/gi, `Bearer ${HIDDEN}`), HIDDEN);
  }
  if (Array.isArray(value)) return value.map(sanitizeUsageData);
  if (typeof value !== "object" || value === null) return value;
  const { type, mimeType, mime_type } = value as Record<string, unknown>;
  const mediaType = mimeType ?? mime_type;
  if (PICTURE_TYPES.includes(type) || (typeof mediaType === "string" && mediaType.startsWith("image/"))) {
    return { type: "image_omitted", originalType: type };
  }
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => {
      if (name === "imageAttachments") return [name, NO_PICTURE];
      return [name, isSecretName(name) ? HIDDEN : sanitizeUsageData(member)];
    }),
  );
}

// --- Reading a day ---------------------------------------------------------------------------------------------------

type UsageEvent = PersonalUsageSnapshot["events"][number];

async function summarize(lines: AsyncIterable<string> | Iterable<string>) {
  const sums = { bytes: 0, count: 0, runsStarted: 0, runsFinished: 0, unreadableLines: 0 };
  const sessions = new Set<string>();
  const events: UsageEvent[] = [];
  for await (const line of lines) {
    sums.bytes += Buffer.byteLength(line) + 1;
    if (line.trim() === "") continue;
    const event = parseEvent(line);
    if (!event) {
      sums.unreadableLines++;
      continue;
    }
    sums.count++;
    if (event.sessionId) sessions.add(event.sessionId);
    if (event.type === "run.started") sums.runsStarted++;
    if (event.type === "run.finished") sums.runsFinished++;
    if (events.push(event) > SHOWN_EVENTS) events.shift();
  }
  return { ...sums, workCount: sessions.size, events: events.reverse() };
}

/** Undefined if the line isn't a valid record. */
function parseEvent(line: string): UsageEvent | undefined {
  try {
    const { schemaVersion, eventId, recordedAt, type, sessionId, data } = JSON.parse(line);
    if (schemaVersion !== 1 || typeof type !== "string" || typeof eventId !== "string") return undefined;
    // Copied, since a part of the text would keep all of it in memory.
    const preview = structuredClone((JSON.stringify(data) ?? "").slice(0, PREVIEW_LENGTH));
    return { eventId, recordedAt, type, sessionId, preview };
  } catch {
    return undefined;
  }
}

/** Not with `readline`, which also splits at U+2028. JSON texts may contain that character. */
async function* readLines(file: string): AsyncGenerator<string> {
  let rest = "";
  for await (const chunk of createReadStream(file, "utf8") as AsyncIterable<string>) {
    const pieces = chunk.split("\n");
    pieces[0] = rest + pieces[0];
    rest = pieces.pop()!;
    for (const line of pieces) yield line.endsWith("\r") ? line.slice(0, -1) : line;
  }
  if (rest) yield rest;
}
