// Tests all forms that save by themselves, on the core's real stores. What one of them keeps to, all do.
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { parseHTML } from "linkedom";
import { toast } from "sonner";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeHost, type FakeHost } from "../../src/host/fake/fake-host.ts";
import { agentWorkspaceHandlers } from "../../src/main/ipc/agent-workspaces.ts";
import { registerHandlers } from "../../src/main/ipc/handlers.ts";
import { systemPromptHandlers } from "../../src/main/ipc/system-prompt.ts";
import { createTestContext } from "../../src/main/ipc/test-context.ts";
import { openAutomations } from "../../src/main/lib/automations/test-automations.ts";
import {
  createSystemPrompt,
  getSystemPromptConfig,
  updateSystemPrompt,
} from "../../src/main/lib/chat/system-prompts.ts";
import { createPageBridge } from "../../src/main/page-bridge/page-bridge.ts";

vi.mock("sonner", () => ({
  toast: { error: vi.fn(), info: vi.fn(), success: vi.fn(), warning: vi.fn(), dismiss: vi.fn() },
}));

interface OpenForm {
  type(text: string): void;
  shown(): string;
  /** Tells the form that the stored text may have changed. */
  follow(): void;
  close(): void;
}

interface Form {
  name: string;
  /** Imports the form anew, as a new page does. */
  load(): Promise<() => Promise<OpenForm>>;
  stored(): string;
  /** Somebody else writes the text. */
  write(text: string): void;
  /** A crash loses the last words, since they may hold keys. */
  isSecret?: boolean;
}

let core: ReturnType<typeof openAutomations>;
let host: FakeHost;
let storage: Map<string, string>;
let isFull: boolean;
/** While it is set, the core's answers are on their way. */
let hold: PromiseWithResolvers<void> | undefined;

const inWorkspace = (path: string) => join(core.world.root, "agent-workspaces/site", path);
const theirPrompt = () => getSystemPromptConfig().prompts.find(({ isBuiltin }) => !isBuiltin)!;

const FORMS: Form[] = [
  {
    name: "a chat's prompt",
    async load() {
      const [{ createPromptChanges, textOf }, { createStore }] = await Promise.all([
        import("../chat/prompt-changes.ts"),
        import("jotai"),
      ]);
      const changes = createPromptChanges(createStore());
      return async () => {
        const text = changes.openText(theirPrompt());
        return {
          type: (content) => text.type({ ...text.value, content }),
          shown: () => text.value.content,
          follow: () => text.follow(textOf(theirPrompt())),
          close: text.subscribe(() => {}),
        };
      };
    },
    stored: () => theirPrompt().content,
    write: (content) => void updateSystemPrompt(theirPrompt().id, { content }),
  },
  {
    name: "a project's memory",
    async load() {
      const { createMemoryEditor } = await import("../capabilities/memory/memory-editor.ts");
      return async () => {
        const editor = createMemoryEditor("site");
        const close = editor.start();
        await pass(100);
        return { type: editor.edit, shown: () => editor.getState().file.text, follow: editor.follow, close };
      };
    },
    stored: () => readFileSync(inWorkspace("AGENTS.md"), "utf8"),
    write: (text) => writeFileSync(inWorkspace("AGENTS.md"), text),
  },
];

/** Lets time pass for the page, and answers of the core arrive. */
async function pass(ms: number): Promise<void> {
  for (let passed = 0; passed < ms; passed += 100) {
    await vi.advanceTimersByTimeAsync(100);
    await new Promise(setImmediate);
  }
}

/** Longer than any pause after which a form saves, and any time after which it tries again. */
const LONG = 15_000;

interface Page {
  open(): Promise<OpenForm>;
  /** As when the window closes or the program quits. */
  leave(): Promise<void>;
  crash(): void;
}

async function openPage(form: Form): Promise<Page> {
  vi.resetModules();
  const events = new EventTarget();
  vi.stubGlobal("addEventListener", events.addEventListener.bind(events));
  const open = await form.load();
  return {
    open,
    async leave() {
      events.dispatchEvent(new Event("beforeunload"));
      await new Promise(setImmediate);
      vi.clearAllTimers();
    },
    crash: () => vi.clearAllTimers(),
  };
}

beforeEach(() => {
  vi.clearAllMocks();
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  core = openAutomations();
  host = createFakeHost();
  storage = new Map();
  isFull = false;
  const context = createTestContext(host, { agents: core.world, automations: core.automations });
  for (const family of [systemPromptHandlers, agentWorkspaceHandlers]) registerHandlers(host.channel, family(context));
  mkdirSync(dirname(inWorkspace("AGENTS.md")), { recursive: true });
  writeFileSync(inWorkspace("AGENTS.md"), "旧");
  createSystemPrompt({ name: "提示词", content: "旧" });

  const { window } = parseHTML("<html><body></body></html>");
  vi.stubGlobal("window", window);
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, text: string) => storage.set(key, text),
    removeItem: (key: string) => storage.delete(key),
  });
  const changes = /:(save|write|create|update)/;
  vi.stubGlobal(
    "pageBridge",
    createPageBridge({
      driven: true,
      async invoke(channel, args) {
        if (isFull && changes.test(channel)) throw new Error("磁盘已满");
        const answer = await host.call(channel, ...args);
        await hold?.promise;
        return answer;
      },
      send: () => {},
      on: () => () => {},
      sendSync: () => undefined,
      pathForFile: () => "",
    }),
  );
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const tryAll = FORMS.map((form) => [form.name, form] as const);
const theirs = "他的";

/** What each of these ends with is saved without a question. */
const ROADS: Record<string, (form: Form, page: Page) => Promise<OpenForm>> = {
  async "after a pause in the typing"(form, page) {
    const open = await page.open();
    open.type("我");
    open.type("我的");
    expect(form.stored()).toBe("旧");
    await pass(LONG);
    return open;
  },
  async "when the form closes"(_form, page) {
    const open = await page.open();
    open.type("我的");
    open.close();
    await pass(100);
    return page.open();
  },
  async "when the window closes or the program quits"(form, page) {
    const open = await page.open();
    open.type("我的");
    await page.leave();
    expect(form.stored()).toBe("我的");
    return (await openPage(form)).open();
  },
  async "when the window closes during an earlier save"(form, page) {
    const open = await page.open();
    open.type("我");
    hold = Promise.withResolvers();
    await pass(LONG);
    open.type("我的");
    hold.resolve();
    hold = undefined;
    await page.leave();
    return (await openPage(form)).open();
  },
  async "at the next start after a crash"(form, page) {
    (await page.open()).type("我的");
    page.crash();
    const open = await (await openPage(form)).open();
    if (form.isSecret) open.type("我的");
    await pass(LONG);
    return open;
  },
  async "when the disk has room again"(form, page) {
    const open = await page.open();
    isFull = true;
    open.type("我的");
    await pass(LONG);
    expect([form.stored(), open.shown()]).toEqual(["旧", "我的"]);
    isFull = false;
    await pass(LONG);
    return open;
  },
  async "at a later start, when the disk has room again"(form, page) {
    isFull = true;
    (await page.open()).type("我的");
    await pass(LONG);
    await page.leave();
    isFull = false;
    const open = await (await openPage(form)).open();
    if (form.isSecret) open.type("我的");
    await pass(LONG);
    return open;
  },
  async "after somebody else has changed the text"(form, page) {
    const open = await page.open();
    form.write(theirs);
    open.follow();
    await pass(100);
    expect(open.shown()).toBe(theirs);
    open.type("我的");
    await pass(LONG);
    return open;
  },
};

test.each(tryAll.flatMap(([name, form]) => Object.entries(ROADS).map(([when, go]) => [name, when, form, go] as const)))(
  "%s is saved %s",
  async (_name, _when, form, go) => {
    const open = await go(form, await openPage(form));
    expect([form.stored(), open.shown(), vi.mocked(toast.warning).mock.calls]).toEqual(["我的", "我的", []]);
    open.follow();
    await pass(LONG);
    // Nothing is left that could be taken for unsaved later.
    expect([open.shown(), ...storage]).toEqual(["我的"]);
    open.close();
  },
);

/** In each of these, somebody else changes the text that the person is changing. */
const MEETINGS: Record<string, (form: Form, page: Page) => Promise<OpenForm>> = {
  async "while the person types"(form, page) {
    const open = await page.open();
    open.type("我的");
    form.write(theirs);
    open.follow();
    return open;
  },
  async "before the text is restored after a crash"(form, page) {
    (await page.open()).type("我的");
    page.crash();
    form.write(theirs);
    const open = await (await openPage(form)).open();
    if (form.isSecret) open.type("我的");
    return open;
  },
  async "in another window"(form, page) {
    const open = await page.open();
    const other = await (await openPage(form)).open();
    other.type(theirs);
    await pass(LONG);
    open.type("我的");
    return open;
  },
};

test.each(
  tryAll.flatMap(([name, form]) =>
    Object.entries(MEETINGS).flatMap(([when, meet]) =>
      (["action", "cancel"] as const).map((answer) => [name, when, answer, form, meet] as const),
    ),
  ),
)("%s is never overwritten without asking if it changes %s (%s)", async (_name, _when, answer, form, meet) => {
  const open = await meet(form, await openPage(form));
  await pass(LONG);
  expect([form.stored(), open.shown()]).toEqual([theirs, "我的"]);
  const question = vi.mocked(toast.warning).mock.lastCall![1] as unknown as Record<string, { onClick(): void }>;
  question[answer]!.onClick();
  await pass(100);
  const kept = answer === "action" ? "我的" : theirs;
  expect([form.stored(), open.shown(), ...storage]).toEqual([kept, kept]);
  open.close();
});
