// What the account's pages, a large memory and the usage log cost: at the start, before each message, and for a large day.
import { appendFileSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import type {} from "../../pages/globals.d.ts";
import { LocalUsageRecords } from "../../src/personal/usage-records.ts";
import { type App, launchApp, signIn } from "../../tests/app/index.ts";
import { personAt } from "../../tests/app/person.ts";
import { type Measurement, middle } from "./parts/figures.ts";

const ROUNDS = 7;
const MEMORIES = 500;
const MB = 1024 * 1024;
const LATE_PARTS =
  /account-details-dialog|issue-report-dialog|(personal-memory|usage-records|shortcuts|organize|about)-page|emoji-picker/;
/** Only the library for QR codes contains this text. The names of the built files don't tell what is in them. */
const IN_QRCODE = "The amount of data is too big to be stored in a QR Code";

const measure: Measurement = async () => {
  const [small, large] = [await showDay(2), await showDay(200)];
  await using app = await launchApp();
  await signIn(app);
  const early = await loadedTooEarly(app);

  await app.page.evaluate(() => personalAPI.request({ action: "usage-records-enable", enabled: false }));
  const plain = await timeToModel(app, "无");
  await app.page.evaluate(() => personalAPI.request({ action: "usage-records-enable", enabled: true }));
  for (let number = 0; number < MEMORIES; number++) {
    await app.service.learn({ username: "lin", topic: "工作背景", content: `第 ${number} 条：${"背景".repeat(30)}` });
  }
  const full = await timeToModel(app, "有");
  return {
    "account pages, picker and QR code loaded at the start": early.join(", ") || "none",
    [`to the model, without and with ${MEMORIES} memories and the log`]: `${plain} ms, ${full} ms`,
    "what they add": { value: (full / plain - 1) * 100, unit: "%", goal: 10 },
    "longest stall while a day of 200 MB is shown": { value: large.stall, unit: "ms", goal: 50 },
    "memory while a day of 2 MB and one of 200 MB are shown": `${small.memory} MB, ${large.memory} MB`,
  };
};
export default measure;

async function loadedTooEarly(app: App): Promise<string[]> {
  const scripts = new Map<string, Promise<string>>();
  app.page.on("response", (reply) => reply.url().endsWith(".js") && scripts.set(reply.url(), reply.text()));
  await app.page.reload();
  await personAt(app).composer.waitFor();
  if (scripts.size === 0) throw new Error("The loads of the page were not seen.");
  const early = [];
  for (const [url, text] of scripts) if (LATE_PARTS.test(url) || (await text).includes(IN_QRCODE)) early.push(url);
  return early;
}

/** Milliseconds from Enter until the service has the request. The session has a title already, so none is requested. */
async function timeToModel(app: App, mark: string): Promise<number> {
  const person = personAt(app);
  await person.newSession();
  const times = [];
  for (let round = 0; round <= ROUNDS; round++) {
    await app.service.script({ text: `${mark}${round}。` });
    await person.write("继续");
    const sent = Date.now();
    await app.page.keyboard.press("Enter");
    await person.message("assistant", `${mark}${round}。`).waitFor();
    await person.button("暂停任务").waitFor({ state: "detached" });
    // The service's log has the time at which a request has ended, and how long it took.
    const log = readFileSync(join(app.dataRoot, "local-service/service.log"), "utf8");
    const [, ended, took] = [...log.matchAll(/^(\S+) POST \S+\/messages 200 ms=(\d+)/gm)].at(-1)!;
    if (round > 0) times.push(Date.parse(ended!) - Number(took) - sent);
  }
  return middle(times);
}

/**
 * Reads a day of the usage log as the core does, but in this process. Returns the longest pause, and the most memory
 * that was in use.
 */
async function showDay(megabytes: number): Promise<{ stall: number; memory: number }> {
  const folder = mkdtempSync(join(tmpdir(), "velmora-bench-"));
  const log = new LocalUsageRecords(folder, { accountId: 1, accountScope: "", appVersion: "", platform: "" });
  const line = `${JSON.stringify({ schemaVersion: 1, eventId: "e", type: "message.saved", data: "字".repeat(1000) })}\n`;
  const megabyte = line.repeat(MB / Buffer.byteLength(line));
  for (let written = 0; written < megabytes; written++) appendFileSync(log.file("2026-01-01"), megabyte);

  let heap = 0;
  const look = () => {
    heap = Math.max(heap, process.memoryUsage().heapUsed);
  };
  const timer = setInterval(look, 5);
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await log.snapshot();
  delay.disable();
  look();
  clearInterval(timer);
  rmSync(folder, { recursive: true });
  return { stall: delay.max / 1e6, memory: Math.round(heap / MB) };
}
