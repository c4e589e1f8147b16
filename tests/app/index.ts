// Starts the whole program for tests, in the same way as `npm start`, with its own data folder, the local service in test
// mode, and a headless browser. All processes and files are removed at the end:
//
//   await using app = await launchApp();
//   await signIn(app);
//   await app.service.script({ text: "你好！" });
//   await app.page.getByPlaceholder("…").fill("你好");
//   const sessions = await app.page.evaluate(() => pageBridge.listAgentSessions());

import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { rmSync } from "node:fs";
import type { Page } from "playwright-core";
import { findMarkedProcesses, findProcessesByCommand, type RunningProcess } from "../../scripts/processes.ts";
import { createHome, type Program, startProgram } from "../program.ts";
import type { Screen } from "./screen.ts";
import { controlService, type ServiceControl } from "./service-control.ts";

export interface App extends AsyncDisposable {
  /** The current page of the main window. It changes when the program restarts. */
  readonly page: Page;
  readonly dataRoot: string;
  readonly service: ServiceControl;
  /** The output of the core and the start script since the last start. */
  log(): string;
  /** Waits for the window of a program that restarts automatically after `leave`. */
  comeBack(leave: () => Promise<unknown>): Promise<void>;
  /** Quits normally, and starts the program again with the same data. */
  restart(): Promise<void>;
  /** Quits normally. `restart` starts the program again. */
  quit(): Promise<void>;
  /** Kills a process, as in a crash. If it is the core, the rest of the program also ends. */
  kill(process: keyof typeof PROCESSES): Promise<void>;
  /** Returns the command lines of all its running processes, even after it should have ended. */
  listProcesses(): Promise<string[]>;
  /** Makes all writes of the core fail, as on a full disk, until it is called with false. */
  fillDisk(isFull: boolean): Promise<void>;
}

const isBrowser = (command: string) => command.includes("--remote-debugging-pipe") && !command.includes("--type=");

/** Recognizes the processes by their command lines. */
const PROCESSES = {
  core: (command: string) => command === "Velmora",
  /** One process for each query. */
  agent: (command: string) => command === "Velmora Agent Runtime",
  /** The browser that shows the windows. */
  browser: (command: string) => isBrowser(command) && command.includes("--app="),
  /** One process for each profile in use. */
  managedBrowser: (command: string) => isBrowser(command) && command.includes("/partitions/"),
  /** Runs the computer-use driver. */
  driver: (command: string) => command === "Velmora Computer Use",
  service: (command: string) => command.includes("services/local/main.ts"),
};

/** By default, a headless browser opens small windows. */
const VIEWPORT = { width: 1280, height: 800 };

export interface AppOptions {
  /** Arguments for the program. */
  args?: string[];
  /** The start script of an installed build. */
  launcher?: string;
  env?: NodeJS.ProcessEnv;
  /** A screen for real windows, with global shortcuts, panels and the system's clipboard. */
  screen?: Screen;
  /** Additional flags for the browser that shows the windows. */
  browserFlags?: string[];
}

export async function launchApp({ screen, browserFlags = [], ...options }: AppOptions = {}): Promise<App> {
  const env = {
    ...(screen && { ...screen.env, VELMORA_TEST_SCREEN: "1" }),
    VELMORA_TEST_BROWSER_FLAGS: JSON.stringify(browserFlags),
    ...options.env,
  };
  const home = createHome(options.launcher);
  let program: Program;
  let page: Page;
  let service: ServiceControl;

  async function start(): Promise<void> {
    program = startProgram({ home, ...options, env });
    await join();
    service = controlService(home);
  }
  async function join(): Promise<void> {
    page = await program.page();
    // The page is loaded before the services are ready. They are when it gets its first response.
    await page.evaluate("personalAPI.request({ action: 'snapshot' })");
    if (!screen) await page.setViewportSize(VIEWPORT);
  }
  async function quit(): Promise<void> {
    if (program.process.exitCode !== null || program.process.signalCode !== null) return;
    program.process.kill("SIGINT");
    await once(program.process, "exit");
  }
  async function findProcesses(): Promise<RunningProcess[]> {
    const marked = await findMarkedProcesses(`VELMORA_PERSONAL_TEST_HOME=${home}`);
    // Also searches by command line, because a browser may overwrite its environment with it.
    return [...marked, ...(await findProcessesByCommand(home))];
  }
  async function findProcess(name: keyof typeof PROCESSES): Promise<number> {
    const found = (await findProcesses()).find(({ command }) => PROCESSES[name](command));
    if (!found) throw new Error(`There is no such process: ${name}.`);
    return found.pid;
  }
  async function dispose(): Promise<void> {
    await quit();
    rmSync(home, { recursive: true, force: true });
  }

  const app: App = {
    get page() {
      return page;
    },
    get service() {
      return service;
    },
    dataRoot: home,
    log: () => program.output(),
    async comeBack(leave) {
      const gone = page.waitForEvent("close", { timeout: 60_000 });
      await leave();
      await gone;
      await join();
    },
    async restart() {
      await quit();
      await start();
    },
    quit,
    async kill(name) {
      const ended = name === "core" && once(program.process, "exit");
      process.kill(await findProcess(name), "SIGKILL");
      await ended;
    },
    listProcesses: async () => (await findProcesses()).map(({ command }) => command),
    async fillDisk(isFull) {
      const limit = (pid: number) => execFileSync("prlimit", [`--pid=${pid}`, `--fsize=${isFull ? 1 : "unlimited"}:`]);
      limit(await findProcess("core"));
      // An agent process that was started in the meantime has inherited the limit.
      if (!isFull)
        await findProcess("agent")
          .then(limit)
          .catch(() => {});
    },
    [Symbol.asyncDispose]: dispose,
  };
  try {
    await start();
  } catch (error) {
    await dispose();
    throw error;
  }
  return app;
}

const PASSWORD = "secret-pass-1";

/**
 * Registers a person on the sign-in page. Returns after the program has restarted, with an empty session and without
 * the guide. For a newcomer, the manual and the guide's menu stay open.
 */
export async function signIn(app: App, username = "lin", { asNewcomer = false } = {}): Promise<void> {
  const { page } = app;
  await page.getByRole("button", { name: "创建账号" }).click();
  await page.getByLabel("用户名").fill(username);
  await page.getByLabel("姓名").fill("林");
  await page.getByLabel("手机号").fill("13800000000");
  await page.getByLabel("邮箱", { exact: true }).fill(`${username}@example.com`);
  await page.getByRole("button", { name: "发送验证码" }).click();
  // Without e-mail, the local service returns the code in its response.
  const message = await page.getByRole("status").filter({ hasText: /\d{6}/ }).innerText();
  await page.getByLabel("邮箱验证码").fill(/\d{6}/.exec(message)![0]);
  await page.getByLabel("密码", { exact: true }).fill(PASSWORD);
  await page.getByLabel("确认密码").fill(PASSWORD);
  await app.comeBack(() => page.getByRole("button", { name: "注册", exact: true }).click());
  if (!asNewcomer) await putGuideAway(app);
}

async function putGuideAway(app: App): Promise<void> {
  for (const name of ["新工作", "关闭教程目录"]) {
    await app.page.getByRole("button", { name, exact: true }).click({ timeout: 60_000 });
  }
  await app.page.getByRole("textbox", { name: "交代工作" }).waitFor();
}

/** Signs in a person who has already registered. */
export async function signInAgain(app: App, username = "lin"): Promise<void> {
  await app.page.getByLabel("用户名").fill(username);
  await app.page.getByLabel("密码", { exact: true }).fill(PASSWORD);
  await app.comeBack(() => app.page.getByRole("button", { name: "登录", exact: true }).click());
}

export async function signOut(app: App): Promise<void> {
  await app.page.getByRole("button", { name: "账户与设置" }).click();
  await app.comeBack(() => app.page.getByRole("button", { name: "退出这个账号" }).click());
}
