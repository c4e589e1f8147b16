// Tests all forms that save by themselves, on the core's real stores. What one of them keeps to, all do.

import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Automation } from "@velmora/shared/types/automation.ts";
import { parseHTML } from "linkedom";
import { toast } from "sonner";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeHost, type FakeHost } from "../../src/host/fake/fake-host.ts";
import { agentCapabilityHandlers } from "../../src/main/ipc/agent-capabilities.ts";
import { agentWorkspaceHandlers } from "../../src/main/ipc/agent-workspaces.ts";
import { automationHandlers } from "../../src/main/ipc/automation.ts";
import { fileHandlers } from "../../src/main/ipc/file.ts";
import { type CoreServices, registerHandlers } from "../../src/main/ipc/handlers.ts";
import { scratchPadHandlers } from "../../src/main/ipc/scratch-pad.ts";
import { systemPromptHandlers } from "../../src/main/ipc/system-prompt.ts";
import { createTestContext } from "../../src/main/ipc/test-context.ts";
import { openAutomations } from "../../src/main/lib/automations/test-automations.ts";
import {
  createSystemPrompt,
  getSystemPromptConfig,
  updateSystemPrompt,
} from "../../src/main/lib/chat/system-prompts.ts";
import { getScratchPadPath } from "../../src/main/lib/storage/config-paths.ts";
import { getEditableWorkspaceMcpConfig, saveWorkspaceMcpConfig } from "../../src/main/lib/workspaces/workspace-mcp.ts";
import { createPageBridge } from "../../src/main/page-bridge/page-bridge.ts";
import { stubLocalStorage } from "../testing/fake-storage.ts";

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
  /** Saved before it would be kept, unless the disk is full. */
  isAlwaysSaved?: boolean;
  /** Only kept after a second. */
  isLong?: boolean;
}

let core: ReturnType<typeof openAutomations>;
let host: FakeHost;
let storage: Map<string, string>;
/** Those that the open pages hold. */
let locks: Set<string>;
let isFull: boolean;
/** The number of requests that the core is working on. */
let asked = 0;
/** What the core tells all windows after a change. */
let news: Set<() => void>;
/** While it is set, the core's answers don't arrive. */
let hold: Promise<void> | undefined;
/** The same, only for what changes something. */
let holdSaves: Promise<void> | undefined;

const inWorkspace = (path: string) => join(core.world.root, "agent-workspaces/site", path);
const notes = () => inWorkspace("workspace-files/notes.md");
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
  {
    name: "an MCP server",
    isSecret: true,
    async load() {
      const [{ openServerAutosave }, { changeValues }] = await Promise.all([
        import("../capabilities/mcp/server-autosave.ts"),
        import("../capabilities/mcp/server-form-values.ts"),
      ]);
      const read = () => getEditableWorkspaceMcpConfig("site").servers.docs!;
      return async () => {
        const text = openServerAutosave("site", { name: "docs", entry: read() }, () => {});
        return {
          type: (token) => text.type(changeValues(text.value, { env: `TOKEN=${token}` })),
          shown: () => text.value.env.replace("TOKEN=", ""),
          follow: () => void text.reload(),
          close: text.subscribe(() => {}),
        };
      };
    },
    stored: () => getEditableWorkspaceMcpConfig("site").servers.docs!.env!.TOKEN!,
    write: writeServer,
  },
  {
    name: "a scheduled task",
    async load() {
      const page = await loadTasks();
      return async () => {
        const form = page.open(core.store.listAutomations()[0]);
        const ends = [form.followTasks(), form.text.subscribe(() => {})];
        return {
          type: (prompt) => form.write(prompt),
          shown: () => form.draft.prompt,
          follow: page.refresh,
          close() {
            for (const end of ends) end();
          },
        };
      };
    },
    stored: () => core.store.listAutomations()[0]!.prompt,
    write: (prompt) => void core.store.updateAutomation({ id: core.store.listAutomations()[0]!.id, prompt }),
  },
  {
    name: "a file",
    isLong: true,
    async load() {
      const { openDraftEditor } = await import("../files/preview/draft-editor.ts");
      return async () => {
        const editor = openDraftEditor("s", notes(), { onFileChanged() {}, onUnseenFailure() {} });
        const close = editor.subscribe(() => {});
        const read = () => pageBridge.resolveAndReadFile(notes(), { sessionId: "s" });
        await editor.adoptLoadedContent((await read())!);
        if (!editor.state.editing) await editor.enterEdit({ path: notes() }, { top: 0, left: 0 });
        return {
          type: (text) => editor.changeDraft(text),
          shown: () => editor.getView().draft,
          follow: () => void read().then((file) => editor.adoptLoadedContent(file!)),
          close,
        };
      };
    },
    stored: () => readFileSync(notes(), "utf8"),
    write: (text) => writeFileSync(notes(), text),
  },
  {
    name: "the scratch pad",
    isLong: true,
    isAlwaysSaved: true,
    async load() {
      const [{ openPadText }, markdown] = await Promise.all([
        import("../files/scratch-pad/pad-text.ts"),
        pageBridge.loadScratchPad(),
      ]);
      const text = openPadText(markdown, Date.now());
      return async () => ({
        type: (typed) => text.type({ markdown: typed }),
        shown: () => text.value.markdown,
        follow: () => void text.reload(),
        close: text.subscribe(() => {}),
      });
    },
    stored: () => readFileSync(getScratchPadPath(), "utf8"),
    write: (text) => writeFileSync(getScratchPadPath(), text),
  },
];

/** A page with the list of tasks, and the form for one of them or for a new one. */
async function loadTasks() {
  const [{ createStore }, { formOf }, state] = await Promise.all([
    import("jotai"),
    import("../automations/task-form.ts"),
    import("../state/automations.ts"),
  ]);
  const store = createStore();
  const refresh = () => store.set(state.automationsAtom, core.store.listAutomations());
  news.add(refresh);
  refresh();
  return {
    refresh,
    open: (task?: Automation) =>
      formOf(store, task ? state.toAutomationDraft(task) : { ...state.createDefaultAutomationDraft(), name: "新任务" }),
  };
}

function writeServer(token: string): void {
  const docs = { type: "stdio", command: "docs", env: { TOKEN: token }, enabled: true } as const;
  saveWorkspaceMcpConfig("site", { servers: { docs } });
}

/** Lets time pass for the page, and answers of the core arrive. */
async function pass(ms: number): Promise<void> {
  for (let passed = 0; passed < ms; passed += 100) {
    await vi.advanceTimersByTimeAsync(100);
    await settle();
  }
}

async function settle(): Promise<void> {
  for (let quiet = 0; quiet < 3; quiet++) {
    await new Promise(setImmediate);
    if (asked > 0) quiet = 0;
  }
}

/** Longer than any pause after which a form saves, and any time after which it tries again. */
const LONG = 15_000;

interface Page<Open = () => Promise<OpenForm>> {
  open: Open;
  /** As when the window closes or the program quits. */
  leave(): Promise<void>;
  crash(): void;
}

async function openPage<Open>(load: () => Promise<Open>): Promise<Page<Open>> {
  vi.resetModules();
  const events = new EventTarget();
  vi.stubGlobal("addEventListener", events.addEventListener.bind(events));
  const own: string[] = [];
  vi.stubGlobal("navigator", {
    locks: {
      request: (name: string) => own.push(name) && locks.add(name),
      query: async () => ({ held: [...locks].map((name) => ({ name })) }),
    },
  });
  const open = await load();
  const crash = () => {
    vi.clearAllTimers();
    for (const name of own) locks.delete(name);
  };
  return {
    open,
    async leave() {
      events.dispatchEvent(new Event("beforeunload"));
      await settle();
      crash();
    },
    crash,
  };
}

beforeEach(() => {
  vi.clearAllMocks();
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  core = openAutomations();
  host = createFakeHost();
  storage = stubLocalStorage();
  isFull = false;
  news = new Set();
  locks = new Set();
  hold = undefined;
  holdSaves = undefined;
  const mcpServers = { hold: async () => {} } as Partial<CoreServices["mcpServers"]> as CoreServices["mcpServers"];
  const guard = { isAllowed: () => true, allowedBases: () => [], roots: () => [], sessionFolder: () => undefined };
  const context = createTestContext(host, {
    agents: core.world,
    automations: core.automations,
    mcpServers,
    guard: guard as Partial<CoreServices["guard"]> as CoreServices["guard"],
  });
  for (const family of [
    systemPromptHandlers,
    agentWorkspaceHandlers,
    agentCapabilityHandlers,
    automationHandlers,
    fileHandlers,
    scratchPadHandlers,
  ])
    registerHandlers(host.channel, family(context));
  mkdirSync(dirname(inWorkspace("AGENTS.md")), { recursive: true });
  writeFileSync(inWorkspace("AGENTS.md"), "旧");
  createSystemPrompt({ name: "提示词", content: "旧" });
  mkdirSync(dirname(notes()), { recursive: true });
  writeFileSync(notes(), "旧");
  writeFileSync(getScratchPadPath(), "旧");
  writeServer("旧");
  core.create({ prompt: "旧" });

  const { window } = parseHTML("<html><body></body></html>");
  vi.stubGlobal("window", window);
  const changes = /:(save|write|create|update)/;
  vi.stubGlobal(
    "pageBridge",
    createPageBridge({
      driven: true,
      async invoke(channel, args) {
        if (isFull && changes.test(channel)) throw new Error("磁盘已满");
        asked++;
        const answer = await host.call(channel, ...args).finally(() => asked--);
        await (changes.test(channel) ? (holdSaves ?? hold) : hold);
        for (const tell of news) tell();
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
    return (await openPage(form.load)).open();
  },
  async "when the window closes during an earlier save"(form, page) {
    const open = await page.open();
    open.type("我");
    hold = new Promise(() => {});
    await pass(LONG);
    open.type("我的");
    // A closing page only gets the answers to what it asks from now on.
    hold = undefined;
    await page.leave();
    return (await openPage(form.load)).open();
  },
  async "at the next start after a crash"(form, page) {
    (await page.open()).type("我的");
    if (form.isLong) await pass(1000);
    page.crash();
    const open = await (await openPage(form.load)).open();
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
    // The disk is full for all forms, so each notice has to replace the previous one.
    for (const [, options] of vi.mocked(toast.error).mock.calls) expect(options?.id).toBe("draft-not-saved");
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
    const open = await (await openPage(form.load)).open();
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
    const open = await go(form, await openPage(form.load));
    expect([form.stored(), open.shown(), vi.mocked(toast.warning).mock.calls]).toEqual(["我的", "我的", []]);
    open.follow();
    await pass(LONG);
    // Nothing is left that could be taken for unsaved later.
    expect([open.shown(), ...storage]).toEqual(["我的"]);
    open.close();
  },
);

const AFTER_CRASH = "before the text is restored after a crash";

/** In each of these, somebody else changes the text that the person is changing. */
const MEETINGS: Record<string, (form: Form, page: Page) => Promise<OpenForm>> = {
  async "while the person types"(form, page) {
    const open = await page.open();
    open.type("我的");
    form.write(theirs);
    open.follow();
    return open;
  },
  async [AFTER_CRASH](form, page) {
    (await page.open()).type("我的");
    if (form.isLong) await pass(1000);
    page.crash();
    form.write(theirs);
    return (await openPage(form.load)).open();
  },
  async "in another window at the same time"(form, page) {
    const open = await page.open();
    const other = await (await openPage(form.load)).open();
    await pass(100);
    open.type("我的");
    other.type(theirs);
    other.close();
    return open;
  },
};

test.each(
  tryAll.flatMap(([name, form]) =>
    Object.entries(MEETINGS)
      .filter(([when]) => when !== AFTER_CRASH || !(form.isSecret || form.isAlwaysSaved))
      .flatMap(([when, meet]) =>
        (["action", "cancel"] as const).map((answer) => [name, when, answer, form, meet] as const),
      ),
  ),
)("%s is never overwritten without asking if it changes %s (%s)", async (_name, _when, answer, form, meet) => {
  const open = await meet(form, await openPage(form.load));
  await pass(LONG);
  expect([form.stored(), open.shown()]).toEqual([theirs, "我的"]);
  const question = vi.mocked(toast.warning).mock.lastCall![1] as unknown as Record<string, { onClick(): void }>;
  question[answer]!.onClick();
  await pass(100);
  const kept = answer === "action" ? "我的" : theirs;
  expect([form.stored(), open.shown(), ...storage]).toEqual([kept, kept]);
  open.close();
});

type Tasks = Awaited<ReturnType<typeof loadTasks>>;

test.each<[when: string, end: (page: Page<Tasks>) => Promise<void>]>([
  ["the program quits", (page) => page.leave()],
  ["the program crashes", async (page) => page.crash()],
  [
    "the program quits before it knows that the task was created",
    async (page) => {
      hold = new Promise(() => {});
      await pass(LONG);
      hold = undefined;
      await page.leave();
    },
  ],
  [
    "the program crashes before it knows that the task was created",
    async (page) => {
      hold = new Promise(() => {});
      await pass(LONG);
      hold = undefined;
      page.crash();
    },
  ],
])("a new task is stored once, with its last words, if %s", async (_when, end) => {
  const page = await openPage(loadTasks);
  const form = page.open.open();
  const hide = form.text.subscribe(() => {});
  form.write("我的");
  await end(page);

  const next = (await openPage(loadTasks)).open;
  const again = next.open();
  const close = again.text.subscribe(() => {});
  await pass(LONG);
  const tasks = () => core.store.listAutomations().filter(({ name }) => name === "新任务");
  expect(tasks()).toMatchObject([{ prompt: "我的" }]);
  expect([...storage]).toEqual([]);
  close();
  hide();
});

test("a space that is typed while the word before it is saved stays", async () => {
  const form = (await openPage(loadTasks)).open.open(core.store.listAutomations()[0]);
  const close = form.text.subscribe(() => {});
  form.write("整理");
  hold = new Promise((resolve) => setTimeout(resolve, 5000));
  await pass(4000);
  form.write("整理 ");
  await pass(LONG);
  expect(form.draft.prompt).toBe("整理 ");
  close();
});

test("a new task keeps the words that are typed while it is being created", async () => {
  const { open } = (await openPage(loadTasks)).open;
  const form = open();
  const close = form.text.subscribe(() => {});
  form.write("整理 ");
  hold = new Promise((resolve) => setTimeout(resolve, 5000));
  await pass(4000);
  form.write("整理 邮件");
  await pass(LONG);
  const tasks = core.store.listAutomations().filter(({ name }) => name === "新任务");
  expect(tasks).toMatchObject([{ prompt: "整理 邮件" }]);
  expect(toast.warning).not.toHaveBeenCalled();
  close();
});

test.each(tryAll)("%s shows what somebody else writes before the answer to its save arrives", async (_name, form) => {
  const open = await (await openPage(form.load)).open();
  await pass(100);
  open.type("我的");
  const answer = Promise.withResolvers<void>();
  holdSaves = answer.promise;
  await pass(LONG);
  expect(form.stored()).toBe("我的");
  form.write(theirs);
  open.follow();
  answer.resolve();
  await pass(LONG);
  expect([form.stored(), open.shown()]).toEqual([theirs, theirs]);
  open.close();
});

test("what was read before a save, or before somebody else's change, isn't shown after it", async () => {
  const answers: ((text: string) => void)[] = [];
  const { open: text } = await openPage(async () => {
    const { AutoSave } = await import("./auto-save.ts");
    return AutoSave.open<string>({
      ...{ place: "slow", read: "旧的", typed: "旧的", pauseMs: 100, name: () => "", onFailure: () => {} },
      write: async () => true,
      load: () => new Promise((resolve) => answers.push(resolve)),
    });
  });
  const close = text.subscribe(() => {});
  void text.reload();
  text.type("我的");
  await pass(LONG);
  answers[0]!("旧的");
  await pass(0);
  expect(text.value).toBe("我的");
  void text.reload();
  void text.reload();
  answers.pop()!(theirs);
  answers.pop()!("我的");
  await pass(0);
  expect(text.value).toBe(theirs);
  close();
});

test("a field that the person has emptied stays empty after a crash", async () => {
  const id = core.create({ maxRuns: 3 });
  const page = await openPage(loadTasks);
  page.open.open(core.task(id)).change({ maxRuns: undefined });
  page.crash();
  const form = (await openPage(loadTasks)).open.open(core.task(id));
  const close = form.text.subscribe(() => {});
  await pass(LONG);
  expect([form.draft.maxRuns, core.task(id).maxRuns]).toEqual([undefined, undefined]);
  close();
});

test("chats use the version of a prompt that the person has chosen", async () => {
  const { open } = await openPage(async () => {
    const [{ createPromptChanges }, { createStore }, { systemPromptsAtom }] = await Promise.all([
      import("../chat/prompt-changes.ts"),
      import("jotai"),
      import("../chat/cells.ts"),
    ]);
    const store = createStore();
    store.set(systemPromptsAtom, getSystemPromptConfig());
    const text = createPromptChanges(store).openText(theirPrompt());
    return {
      text,
      used: () => store.get(systemPromptsAtom).prompts.find(({ id }) => id === theirPrompt().id)!.content,
    };
  });
  open.text.type({ ...open.text.value, content: "我的" });
  updateSystemPrompt(theirPrompt().id, { content: theirs });
  await pass(LONG);
  const question = vi.mocked(toast.warning).mock.lastCall![1] as unknown as { cancel: { onClick(): void } };
  question.cancel.onClick();
  expect(open.used()).toBe(theirs);
});
