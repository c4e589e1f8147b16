// Simulates a model that calls one tool after another in a single run. Each call is made after reading the result of
// the previous one.
import { expect } from "vitest";
import { createGate, type Gate } from "../app/gate.ts";
import type { App } from "../app/index.ts";
import { personAt } from "../app/person.ts";

export interface ScriptedAgent {
  /** Returns the result of the call as the model receives it. */
  use(name: string, args?: object): Promise<string>;
  /** Like `use`, for a call that has to succeed. Parses the result as JSON. */
  json<Result = Record<string, unknown>>(name: string, args?: object): Promise<Result>;
  /** Returns the reference of the first element with this name. */
  ref(name: string): Promise<string>;
  finish(text: string): Promise<void>;
}

/** Sends the message that starts the run. */
export async function beginRun(app: App, message: string): Promise<ScriptedAgent> {
  let gate: Gate = createGate(app);
  let calls = 0;
  await app.service.script({ tools: gate.tools });
  await personAt(app).say(message);

  const agent: ScriptedAgent = {
    async use(name, args = {}) {
      const id = `call_${Date.now()}_${++calls}`;
      const passed = gate;
      gate = createGate(app);
      await app.service.script({ tools: [{ id, name, args }] }, { tools: gate.tools });
      passed.open();
      const read = async () => findResult(JSON.parse((await app.service.toldToModel()) ?? "null"), id);
      await expect.poll(read, { timeout: 60_000, interval: 100 }).toBeDefined();
      return (await read())!;
    },
    async json(name, args) {
      const result = await agent.use(name, args);
      expect(result).toMatch(/^(?:\{|null)/);
      return JSON.parse(result);
    },
    ref: async (name) => (await agent.json<{ elements: { ref: string }[] }>("BrowserFind", { name })).elements[0]!.ref,
    async finish(text) {
      await app.service.script({ text });
      gate.open();
      await personAt(app).sees("工作当前未运行", message);
    },
  };
  return agent;
}

/** Finds the result of a tool call in a request of the messages protocol. */
function findResult(request: { messages: { content: string | Block[] }[] } | null, id: string): string | undefined {
  const blocks = request?.messages.flatMap(({ content }) => (typeof content === "string" ? [] : content));
  const content = blocks?.find((block) => block.tool_use_id === id)?.content;
  return typeof content === "object" ? content.map(({ text = "" }) => text).join("") : content;
}

interface Block {
  tool_use_id?: string;
  text?: string;
  content?: string | Block[];
}
