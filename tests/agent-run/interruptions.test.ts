// Tests runs that are stopped, paused or killed: nothing is done twice, and no accepted message is lost.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ModelRequest, ScriptedStep } from "../../services/local/models/model-server.ts";
import { RunRecord, recordFolder } from "../../src/main/lib/adapters/record/run-record.ts";
import type { AgentQuery } from "../../src/main/lib/run/agent-adapter.ts";
import { outline, type ReadRun, readRun } from "./reading.ts";
import { openWorkbench, type Workbench } from "./workbench.ts";

let folder: string;
let bench: Workbench;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "agent-interruptions-"));
});
afterEach(async () => {
  await bench.close();
  rmSync(folder, { recursive: true });
});

async function open(steps: readonly ScriptedStep[]): Promise<Workbench> {
  bench = await openWorkbench({ folder, steps });
  return bench;
}

const run = (prompt: string, changes?: Partial<AgentQuery>) =>
  readRun(bench.adapter.query(bench.query(prompt, changes)));
const resume = (changes?: Partial<AgentQuery>) => run("", { durableResume: true, ...changes });
const bash = (command: string) => ({ tools: [{ name: "bash", args: { command } }] });
const requestText = (request: ModelRequest | undefined) => JSON.stringify(request?.body.messages.slice(1));
const user = (content: string, uuid: string) =>
  ({ type: "user", uuid, message: { content }, parent_tool_use_id: null }) as const;

/** Reads the process id that a command has written to a file in the working folder. */
async function pidFrom(name: string): Promise<number> {
  const read = () => (existsSync(join(bench.cwd, name)) ? Number(readFileSync(join(bench.cwd, name), "utf8")) : 0);
  await expect.poll(read, { timeout: 20_000 }).toBeGreaterThan(0);
  return read();
}

async function expectGone(pid: number): Promise<void> {
  await expect.poll(() => existsSync(`/proc/${pid}`), { timeout: 5000 }).toBe(false);
}

test("a run that is killed repeatedly does nothing twice", async () => {
  const total = 16;
  const told = new Set<string>();
  // Requests the next two lines, whatever happened to the previous ones, and stores the results that it has received.
  const next: ScriptedStep = ({ body }) => {
    const calls = body.messages.flatMap((message: { tool_calls?: { id: string }[] }) => message.tool_calls ?? []);
    for (const { role, content, tool_call_id } of body.messages) {
      if (role === "tool" && JSON.stringify(content).includes("在执行期间中断")) told.add(tool_call_id);
    }
    if (calls.length >= total) return { text: "finished" };
    const tools = [1, 2].map((offset) => {
      const id = `line-${calls.length + offset}`;
      return { id, name: "bash", args: { command: `echo ${id} >> log; echo $PPID > agent; sleep 0.05` } };
    });
    return { tools };
  };
  await open(Array.from({ length: 500 }, () => next));

  let last: ReadRun = { messages: [] };
  for (let life = 0; last.messages.at(-1)?.type !== "result"; life++) {
    rmSync(join(bench.cwd, "agent"), { force: true });
    const running = life === 0 ? run("go") : resume();
    const kill = async () => {
      const pid = await pidFrom("agent");
      await wait(life * 23);
      process.kill(pid, "SIGKILL");
    };
    await Promise.race([running, kill().catch(() => {})]);
    last = await running;
    if (last.error) expect(last.error.code).toBe("runtime.process_exit");
    expect(life).toBeLessThan(total);
  }
  expect(outline(last).at(-2)).toBe("finished");
  const lines = readFileSync(join(bench.cwd, "log"), "utf8").trim().split("\n");
  expect(lines).toHaveLength(new Set(lines).size);
  const missing = Array.from({ length: total }, (_, index) => `line-${index + 1}`).filter((id) => !lines.includes(id));
  expect(missing.filter((id) => !told.has(id))).toEqual([]);
});

test("an agent process ends within seconds after the core was killed, and its run can be resumed", async () => {
  await open([{ text: "I have checked." }]);
  const steps = join(folder, "steps.json");
  writeFileSync(steps, JSON.stringify([bash("echo $PPID > agent; echo $$ > shell; sleep 60")]));
  const script = join(import.meta.dirname, "../../scripts/try-run.ts");
  const core = spawn(process.execPath, [script, steps, "go", "--folder", folder], { stdio: "ignore" });
  const pids = [await pidFrom("agent"), await pidFrom("shell")];
  core.kill("SIGKILL");
  await once(core, "exit");
  await Promise.all(pids.map(expectGone));
  expect(outline(await resume()).slice(-2)).toEqual(["I have checked.", "result success completed"]);
  expect(requestText(bench.model.requests.at(-1))).toContain("在执行期间中断，操作可能已生效");
});

test("a message that the core sends again, as it died before it heard that it was taken, goes on where it was", async () => {
  await open([bash("echo once >> log"), { text: "Half", hang: true }, { text: "Done." }]);
  const message = { initialUserMessageUuid: "u1" };
  const first = run("go", message);
  await expect.poll(() => bench.model.requests.length, { timeout: 20_000 }).toBe(2);
  await bench.adapter.suspendAll();
  await first;
  expect(outline(await run("go", message)).slice(-2)).toEqual(["Done.", "result success completed"]);
  expect(readFileSync(join(bench.cwd, "log"), "utf8")).toBe("once\n");
});

test("messages that wait during a pause are answered after it, and nothing is shown twice", async () => {
  await open([bash("echo $$ > shell; sleep 60"), { text: "one" }, { text: "two" }]);
  const skills = join(folder, "skills");
  mkdirSync(join(skills, "alpha"), { recursive: true });
  writeFileSync(join(skills, "alpha/SKILL.md"), "---\nname: alpha\ndescription: d\n---\nText of alpha.");
  const additionalSkillPaths = [skills];
  const running = run("go", { additionalSkillPaths, initialUserMessageUuid: "u0" });
  const shell = await pidFrom("shell");
  await bench.adapter.sendQueuedMessage("session-1", { ...user("at once", "u1"), priority: "now" });
  await bench.adapter.sendQueuedMessage("session-1", user("later /skill:alpha", "u2"));
  // Simulates that the core didn't receive the confirmation of this message, and removed it.
  await bench.adapter.sendQueuedMessage("session-1", user("never sent", "u3"));
  await bench.adapter.pause("session-1");
  const paused = await running;
  expect(outline(paused).slice(-2)).toEqual(["durable_paused", "result paused paused"]);
  await expectGone(shell);

  const shown = paused.messages.map((message) => message.uuid).filter((uuid) => uuid !== undefined);
  const persistedMessageUuids = ["u0", ...shown, "u1", "u2"];
  const pending: boolean[] = [];
  let bindings = {};
  const resumed = await resume({
    persistedMessageUuids,
    additionalSkillPaths,
    onDurablePending: (isPending) => void pending.push(isPending),
    onPiEntryBindings: (all) => {
      bindings = all;
    },
  });
  expect(outline(resumed)).toEqual([
    "init",
    expect.stringContaining("x- 工具 bash 在执行期间中断"),
    "one",
    "two",
    "result success completed",
  ]);
  expect(pending.at(-1)).toBe(false);
  expect(Object.keys(bindings)).toEqual(expect.arrayContaining(["u0", "u1", "u2"]));
  const request = requestText(bench.model.requests.at(-1));
  expect(request.indexOf("at once")).toBeLessThan(request.indexOf("later"));
  expect(request.split("Text of alpha.")).toHaveLength(2);
  expect(request).not.toContain("never sent");

  // The core may have missed the end of a run, so it is reported again on request.
  const restored = await resume({ persistedMessageUuids });
  expect(outline(restored).slice(-3)).toEqual(["one", "two", "result success restored_completion"]);
});

test.each([
  ["is being written", { hang: true }],
  ["has lost its connection, as when the core dies", { cut: true }],
])("what a reply says at a pause that %s is kept as cut off, and the reply begins anew", async (_state, end) => {
  await open([{ text: ["One ", "two "], pieceMs: 200, ...end }, { text: "One two three." }]);
  const written = Promise.withResolvers<void>();
  const onRetry = () => written.resolve();
  const running = readRun(bench.adapter.query(bench.query("go", { onRetry })), (message) => {
    const isWritten = message.type === "assistant_delta" && JSON.stringify(message.delta).includes("two");
    if (isWritten && "hang" in end) written.resolve();
  });
  await written.promise;
  await bench.adapter.pause("session-1");
  const paused = await running;
  expect(outline(paused).slice(-3)).toEqual(["One two ", "durable_paused", "result paused paused"]);
  expect(paused.messages.at(-3)).toMatchObject({ message: { stop_reason: "aborted" } });
  // The record has it as well, since a core that was killed has heard nothing of it.
  expect(outline(await resume())).toEqual(["init", "One two ", "One two three.", "result success completed"]);
  expect(requestText(bench.model.requests.at(-1))).not.toContain("One two");
});

test("a resumed run sends the same beginning again, even if the system prompt has changed in the meantime", async () => {
  await open([bash("echo $$ > shell; sleep 60"), { text: "one" }, { text: "two" }]);
  const remembering = (memory: string) => ({ systemPromptSections: { memory } });
  const running = run("go", remembering("Likes tea."));
  await pidFrom("shell");
  await bench.adapter.pause("session-1");
  await running;
  await resume(remembering("Likes coffee."));
  const [first, second] = bench.model.requests.map(({ body }) => body.messages);
  expect(second.slice(0, first.length)).toEqual(first);
  expect(requestText(bench.model.requests[1])).not.toContain("coffee");
});

test("a question that was open at a pause is asked again after it", async () => {
  const questions = [{ question: "When?" }];
  await open([{ tools: [{ name: "AskUserQuestion", args: { questions } }] }, { text: "Noted." }]);
  const asked = Promise.withResolvers<void>();
  const canUseTool: AgentQuery["canUseTool"] = async (_name, _input, { signal }) => {
    asked.resolve();
    await once(signal, "abort");
    return { behavior: "deny", message: "aborted" };
  };
  const running = run("go", { canUseTool });
  await asked.promise;
  await bench.adapter.pause("session-1");
  await running;

  const answers = { "When?": "Today" };
  const resumed = await resume({
    canUseTool: async (_name, input) => ({ behavior: "allow", updatedInput: { ...input, answers } }),
  });
  expect(outline(resumed).slice(-2)).toEqual(["Noted.", "result success completed"]);
  expect(requestText(bench.model.requests.at(-1))).toContain("Today");
});

test("a step's result that was on its way at a pause is delivered after it", async () => {
  await open([{ tools: [{ name: "submit_workflow_result", args: {} }] }, { text: "Delivered." }]);
  const tool = { name: "submit_workflow_result", label: "", description: "", parameters: { type: "object" } };
  const asked = Promise.withResolvers<void>();
  const hang = async () => {
    asked.resolve();
    return new Promise<never>(() => {});
  };
  const running = run("go", { customTools: [{ ...tool, execute: hang }] });
  await asked.promise;
  await bench.adapter.pause("session-1");
  await running;
  const execute = vi.fn(async () => ({ content: [], details: {} }));
  await resume({ customTools: [{ ...tool, execute }] });
  expect(execute).toHaveBeenCalledOnce();
});

test("a stopped run leaves no process, and the next message is answered immediately", async () => {
  await open([bash("echo $PPID > agent; echo $$ > shell; sleep 60"), { text: "Here." }]);
  const running = run("go");
  const pids = [await pidFrom("agent"), await pidFrom("shell")];
  const stopping = bench.adapter.abort("session-1");
  const next = run("again");
  await stopping;
  expect(outline(await running).some((line) => line.startsWith("result"))).toBe(false);
  expect(outline(await next)).toEqual(["init", "Here.", "result success completed"]);
  await Promise.all(pids.map(expectGone));
});

test("a tool that an interrupting message cuts off counts as stopped, not as failed", async () => {
  await open([{ tools: [{ name: "search" }] }, { text: "Now this." }]);
  let interrupting: Promise<void> | undefined;
  const search: CustomToolDefinition = {
    name: "search",
    label: "search",
    description: "Searches for ever.",
    parameters: { type: "object", properties: {} },
    execute() {
      interrupting = bench.adapter.sendQueuedMessage("session-1", user("this first", "u1"), { interrupt: true });
      return new Promise(() => {});
    },
  };
  const lines = outline(await run("go", { customTools: [search] }));
  expect(lines.slice(-3)).toEqual(["x- 工具 search 已取消或执行失败", "Now this.", "result success completed"]);
  await interrupting;
});

test("a continuation that is stopped before its answer isn't asked for again with the next message", async () => {
  await open([...Array.from({ length: 3 }, () => ({ text: "Half", hang: true })), { text: "21." }]);
  let resumeSessionId: string | undefined;
  const onSessionId = (id: string) => {
    resumeSessionId = id;
  };
  const endBeforeAnswer = async (running: Promise<ReadRun>, end: "pause" | "abort", requests: number) => {
    await expect.poll(() => bench.model.requests.length, { timeout: 20_000 }).toBe(requests);
    await bench.adapter[end]("session-1");
    await running;
  };
  const continuations = () => requestText(bench.model.requests.at(-1)).split("恢复并继续").length - 1;
  await endBeforeAnswer(run("count", { onSessionId }), "pause", 1);
  await endBeforeAnswer(resume({ resumeContext: "It is ten." }), "pause", 2);
  await endBeforeAnswer(resume({ resumeContext: "It is noon." }), "abort", 3);
  expect(continuations()).toBe(1);
  expect(requestText(bench.model.requests.at(-1))).toMatch(/^(?!.*is ten).*恢复并继续.*It is noon/);
  expect(outline(await run("how many?", { resumeSessionId })).at(-2)).toBe("21.");
  expect(requestText(bench.model.requests.at(-1))).toMatch(/count.*how many/);
  expect(continuations()).toBe(0);
});

test("a compaction between pausing and resuming is kept", async () => {
  const long = "many words ".repeat(12_000);
  await open([{ text: "noted" }, bash("echo $$ > shell; sleep 60"), { text: "SUMMARY" }, { text: "finished" }]);
  let resumeSessionId: string | undefined;
  const onSessionId = (id: string) => {
    resumeSessionId = id;
  };
  await run(long, { onSessionId });
  const running = run(long, { resumeSessionId });
  await pidFrom("shell");
  await bench.adapter.pause("session-1");
  await running;
  expect(outline(await run("/compact", { compactRequest: true, resumeSessionId }))).toContain("compact_boundary");
  expect(outline(await resume()).at(-2)).toBe("finished");
  expect(requestText(bench.model.requests.at(-1))).toContain("SUMMARY");
});

describe("an open tool call in a reply", () => {
  /** Simulates a process that was killed after a reply with this stop reason. */
  async function dieAfter(stopReason: string): Promise<void> {
    await open([{ text: "hello" }, { text: "going on" }]);
    await run("hello");
    const record = await RunRecord.open(recordFolder(bench.piSessionDir, "session-1"));
    const { sessionId, sessionFile, leafId } = record.completed()!;
    const entry = (id: string, parentId: string | undefined, message: object) =>
      JSON.stringify({ type: "message", id, parentId, timestamp: new Date().toISOString(), message });
    const call = { type: "toolCall", id: "c1", name: "bash", arguments: { command: "touch done" } };
    const usage = { input: 1, output: 1, cacheRead: 0, cacheWrite: 0, totalTokens: 2, cost: { total: 0 } };
    const reply = { role: "assistant", content: [call], stopReason, usage, api: "openai-completions", model: "m" };
    const lines = [
      entry("aaaaaaa1", leafId, { role: "user", content: "go", timestamp: 1 }),
      entry("aaaaaaa2", "aaaaaaa1", { ...reply, provider: "p", timestamp: 2 }),
    ];
    record.admit({ runId: "r2", userMessageUuid: "u2", prompt: "go" });
    const from = record.sessionContent()!.trim().split("\n").length;
    record.checkpoint({
      sessionId: sessionId!,
      sessionFile: sessionFile!,
      lines,
      from,
      leafId: "aaaaaaa2",
      promptPlaced: true,
    });
    record.close();
  }

  test.each([
    ["toolUse", ["<- (no output)"], true],
    ["length", [expect.stringMatching(/^x- .*was not executed/)], false],
    ["error", [], false],
    ["aborted", [], false],
  ])("that stopped with %j", async (stopReason, results, isDone) => {
    await dieAfter(stopReason);
    expect(outline(await resume())).toEqual(["init", ...results, "going on", "result success completed"]);
    expect(existsSync(join(bench.cwd, "done"))).toBe(isDone);
  });
});
