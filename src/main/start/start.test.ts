import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeHost, type FakeHost } from "../../host/fake/fake-host.ts";
import { setInstallationFacts } from "../lib/storage/installation-paths.ts";
import { useTestDataRoot } from "../lib/storage/test-data-root.ts";
import { openFirstWindow } from "./first-window.ts";
import { QUIT_STEPS } from "./quit-steps.ts";
import { runStart } from "./run-start.ts";
import { createStartContext, type StartContext, type StartStep } from "./start-context.ts";
import { START_STEPS } from "./start-steps.ts";

const resourcesFolder = join(import.meta.dirname, "../../../resources");

let data: ReturnType<typeof useTestDataRoot>;
let host: FakeHost;
let context: StartContext;
let printed: string[];
beforeEach(() => {
  printed = [];
  for (const level of ["log", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...parts) => void printed.push(parts.join(" ")));
  }
  // Nobody listens there: the account is signed out.
  vi.stubEnv("VELMORA_PERSONAL_API_URL", "http://127.0.0.1:9");
  vi.stubEnv("CLAUDE_CONFIG_DIR", "");
  vi.stubEnv("VELMORA_PERSONAL_RUNTIME_ROOT", "");
  data = useTestDataRoot();
  setInstallationFacts({ packaged: false, resourcesFolder, homeFolder: data.root });
  host = createFakeHost({ resourcesFolder });
  const create = host.windows.create;
  host.windows.create = async (options) => {
    const window = await create(options);
    setImmediate(() => window.emit("ready"));
    return window;
  };
  context = createStartContext(host, data.root, openFirstWindow(host, { onSeen() {}, onNothingShown() {} }));
  context.quitting.use(QUIT_STEPS, context);
});
afterEach(async () => {
  host.app.quit();
  await expect.poll(() => host.app.ended).toBe(true);
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  data.remove();
});

/** Without the search for tools, which starts many programs. */
const STEPS = START_STEPS.map((step) => (step.name === "initializeRuntime" ? { ...step, run() {} } : step));

const failing = (name: string) =>
  STEPS.map((step): StartStep => {
    if (step.name !== name) return step;
    const fail = () => {
      throw new Error("so nicht");
    };
    // What makes requests answerable fails once, and is tried again.
    const run = vi.fn(step.run).mockImplementationOnce(fail);
    return { ...step, when: undefined, run: step.channels ? run : fail };
  });

const openWindows = () => host.windows.all().map(({ options }) => options.url.slice(0, 11));

test.each(START_STEPS.map(({ name, isolated }) => [name, isolated] as const))(
  "a window opens although %s fails",
  async (name, isolated) => {
    await runStart(failing(name), context);
    await expect.poll(() => openWindows()).toEqual(["/index.html"]);
    const boxes = host.callsOf("dialogs.errorBox") as [string, string][];
    if (isolated) {
      expect(boxes).toEqual([]);
      expect(printed).toContain(`[启动] ${name} 失败（已隔离）: Error: so nicht`);
    } else {
      expect(boxes).toHaveLength(1);
      expect(boxes[0]![1]).toContain("so nicht");
      expect(boxes[0]![1]).toContain(`日志位置：${join(data.root, "logs")}`);
      expect(boxes[0]![1]).toContain(`重命名 ${data.root} 后重启`);
    }
    expect(await host.call("personal:request", { action: "snapshot" })).toHaveProperty("ok");
    expect(await host.call("agent:list-sessions")).toEqual([]);
    await expect(host.call("nobody:serves-this", {})).rejects.toThrow("Error: 此功能暂不可用");
  },
);

test("an account that can't be opened tells its pages why", async () => {
  vi.stubEnv("VELMORA_PERSONAL_API_URL", "http://example.com");
  await runStart(STEPS, context);
  await expect.poll(() => openWindows()).toEqual(["/index.html"]);
  const error = "个人服务需要 HTTPS 地址";
  expect(await host.call("personal:request", { action: "quota" })).toEqual({ ok: false, error });
  const snapshot = { user: null, notice: error };
  expect(await host.call("personal:request", { action: "snapshot" })).toMatchObject({ ok: true, snapshot });
});

test("quitting pauses first, then stops everything, also when a step fails or hangs", async () => {
  vi.useFakeTimers();
  const order: string[] = [];
  const step = (name: string, run: () => unknown = () => {}) => ({
    name,
    run: () => {
      order.push(name);
      return run();
    },
  });
  const never = () => new Promise(() => {});
  const fail = () => {
    throw new Error("kaputt");
  };
  context.quitting.use(
    { suspend: [step("fails", fail), step("hangs", never), step("late")], cleanUp: [step("one", fail), step("two")] },
    context,
  );
  host.app.quit();
  host.app.quit();
  expect(context.quitting.isQuitting()).toBe(true);
  await vi.advanceTimersByTimeAsync(14_000);
  expect([order, host.app.ended]).toEqual([["fails", "hangs"], false]);
  await vi.advanceTimersByTimeAsync(1000);
  expect([order, host.app.ended]).toEqual([["fails", "hangs", "one", "two"], true]);
  expect(printed).toContain("[退出] one 失败: Error: kaputt");
  vi.useRealTimers();
});

test("whoever closes the window during the start ends the program, and no other window opens", async () => {
  const steps: StartStep[] = [
    { name: "close", run: () => host.windows.first().close() },
    { name: "showWindow", run: ({ mainWindow }) => mainWindow.showAndFocus() },
  ];
  await runStart(steps, context);
  expect(openWindows()).toEqual([]);
  await expect.poll(() => host.app.ended).toBe(true);
});
