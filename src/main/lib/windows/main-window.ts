// The main window of the program. It remembers its position. If its page or the whole browser crashes, it is opened
// again, or shows why that isn't possible. Get the window each time you send an event to its page, since it may have
// been closed and opened again.
import { join } from "node:path";
import type { MainWindowState } from "@velmora/shared/types/settings.ts";
import type { Host, HostWindow, Off } from "../../../host/host.ts";
import { APP_HOST } from "../../../host/server/origins.ts";
import { getSettings, updateSettings } from "../settings/settings-service.ts";
import { getCurrentDataPaths } from "../storage/config-paths.ts";
import { readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { dataAddress, failurePage } from "./plain-page.ts";
import {
  BRIDGE_SCRIPT,
  closingOnlyHides,
  hideMacMainWindowAfterClose,
  pageBackground,
  placeOnScreen,
  quitWithLastWindow,
  startsDark,
} from "./window-rules.ts";

const PAGE = "/index.html";
const PAGE_ADDRESS = `http://${APP_HOST}${PAGE}`;
const SAVE_DELAY_MS = 500;
const RECOVERY_PERIOD_MS = 30_000;
const MAX_RECOVERIES = 2;

/** The size, position and colours with which a window is opened. */
interface Look {
  place: Partial<MainWindowState>;
  dark: boolean;
}

export interface MainWindow {
  get(): HostWindow | null;
  /**
   * Opens the window while the services are still loading, in its last position. The page's requests wait for the first
   * `showAndFocus`.
   */
  openEarly(): Promise<HostWindow>;
  /** Brings the window to the front, or opens it. Two calls at the same time never open two windows. */
  showAndFocus(): Promise<HostWindow>;
  /** The same, and then sends an event to the page. The event waits until the page has loaded. */
  send(channel: string, ...values: unknown[]): Promise<void>;
}

export interface MainWindowOptions {
  host: Pick<Host, "app" | "windows" | "channel" | "displays" | "shell" | "tray">;
  isQuitting(): boolean;
  /** True if the program stays in the tray when the window is closed. */
  hasTray(): boolean;
  /** Called if not even the page with the error can be shown. */
  onNothingShown?(reason: string): void;
}

export function createMainWindow(options: MainWindowOptions): MainWindow {
  const { host } = options;
  let current: HostWindow | null = null;
  let opening: Promise<HostWindow> | null = null;
  let endWaiting: Off | undefined;

  const lookNow = (): Look => {
    const settings = getSettings();
    return { place: settings.mainWindowState ?? {}, dark: startsDark(settings, host.shell.prefersDark()) };
  };

  async function open({ place: { isMaximized = true, ...place }, dark }: Look): Promise<HostWindow> {
    const window = await host.windows.create({
      url: PAGE,
      width: 1400,
      height: 900,
      ...place,
      minWidth: 800,
      minHeight: 600,
      maximized: isMaximized,
      title: "Velmora个人版",
      background: pageBackground(dark),
      bridgeScript: BRIDGE_SCRIPT,
    });
    current = window;
    window.on("closed", () => {
      if (current === window) current = null;
    });
    quitWithLastWindow(host, window);
    window.on("ready", () => window.show());
    rememberPlace(window);
    keepPageAlive(window);
    window.on("close", (event) => {
      if (options.isQuitting() || !closingOnlyHides(host.app.platform, options.hasTray())) return;
      event.preventDefault();
      if (host.app.platform === "darwin") void hideMacMainWindowAfterClose(window);
      else window.hide();
    });
    return window;
  }

  function keepPageAlive(window: HostWindow): void {
    const { page } = window;
    let failureShown = false;
    let recovering = false;
    let recoveries: number[] = [];
    /** True shortly after the page or the browser has crashed. Errors of loading are ignored then. */
    let hasEnded = false;

    function showFailure(reason: string): void {
      if (!window.alive()) return;
      failureShown = true;
      page.load(dataAddress(failurePage(reason, PAGE_ADDRESS))).catch((error) => {
        console.error("[启动] 降级错误页加载失败:", error);
        options.onNothingShown?.(reason);
      });
    }

    async function recover(text: string): Promise<void> {
      recovering = true;
      try {
        await page.load(PAGE);
      } catch (error) {
        if (hasEnded) return;
        console.error("[启动] 主 Renderer 自动恢复失败:", error);
        showFailure(text);
      } finally {
        recovering = false;
      }
    }

    page.on("failed", (reason) => {
      if (failureShown || recovering || hasEnded) return;
      console.error(`[启动] 主 Renderer 加载失败: ${reason} (${page.url()})`);
      showFailure(reason);
    });
    page.on("loaded", () => {
      // The person has clicked the link on the error page.
      if (!failureShown || !page.url().startsWith(PAGE)) return;
      failureShown = false;
      recoveries = [];
    });
    page.on("gone", (end) => {
      hasEnded = true;
      setImmediate(onGone, end);
    });
    function onGone({ reason, exitCode }: { reason: string; exitCode: number }): void {
      hasEnded = false;
      if (options.isQuitting() || reason === "clean-exit") return;
      console.error("[启动] 主 Renderer 进程异常退出:", { reason, exitCode, url: page.url().slice(0, 100) });
      const text = `Renderer 进程异常退出：${reason}`;
      const now = Date.now();
      recoveries = recoveries.filter((time) => now - time < RECOVERY_PERIOD_MS);
      if (recoveries.length < MAX_RECOVERIES) {
        recoveries.push(now);
        console.warn(`[启动] 尝试恢复主 Renderer（${recoveries.length}/${MAX_RECOVERIES}）`);
        void recover(text);
      } else if (!failureShown) {
        showFailure(`${text}\n退出码：${exitCode}`);
      }
    }
    page.on("leave", (url) => {
      if (/^https?:\/\//i.test(url)) void host.shell.openExternal(url);
    });
  }

  /** Saves the position soon after each change, and when the window is closed or hidden. */
  function rememberPlace(window: HostWindow): void {
    let timer: NodeJS.Timeout | undefined;
    const save = () => {
      clearTimeout(timer);
      // Not saved during the start: nobody has moved the window yet, and the account isn't known.
      if (endWaiting) return;
      const state: MainWindowState = { ...window.bounds(), isMaximized: window.isMaximized() };
      try {
        updateSettings({ mainWindowState: state });
        writeJsonFileAtomic(lastLookFile(), lookNow(), { skipBackup: true });
      } catch {
        // Ignored, since the settings have logged the error.
      }
    };
    const saveSoon = () => {
      clearTimeout(timer);
      timer = setTimeout(save, SAVE_DELAY_MS);
    };
    window.on("moved", saveSoon);
    window.on("resized", saveSoon);
    window.on("close", save);
    window.on("closed", save);
  }

  function openOnce(look: Look): Promise<HostWindow> {
    opening = open(look).finally(() => {
      opening = null;
    });
    return opening;
  }

  async function showAndFocus(): Promise<HostWindow> {
    const isFirst = endWaiting !== undefined;
    endWaiting?.();
    endWaiting = undefined;
    if (opening) return opening;
    if (!current?.alive()) return openOnce(lookNow());
    const window = current;
    if (isFirst) {
      moveTo(window, lookNow().place);
      return window;
    }
    // If the displays aren't known, the window isn't moved.
    const displays = await host.displays.all().catch(() => []);
    const place = placeOnScreen(window.bounds(), displays);
    if (place) {
      window.setBounds(place);
      console.log("[窗口] 窗口已重新定位到主显示器");
    }
    if (window.isMinimized()) window.restore();
    window.show();
    window.focus();
    return window;
  }

  return {
    get: () => (current?.alive() ? current : null),
    openEarly() {
      endWaiting = host.channel.hold();
      return openOnce(readLastLook());
    },
    showAndFocus,
    async send(channel, ...values) {
      const window = await showAndFocus();
      window.page.send(channel, ...values);
    },
  };
}

/** Moves the window if its position in the account's settings is another one. */
function moveTo(window: HostWindow, { isMaximized, ...place }: Partial<MainWindowState>): void {
  if (isMaximized === undefined) return;
  const bounds = window.bounds();
  if (Object.entries(place).some(([side, value]) => bounds[side as keyof typeof bounds] !== value)) {
    window.setBounds(place);
  }
  if (isMaximized !== window.isMaximized()) isMaximized ? window.maximize() : window.restore();
}

/** The last position, stored outside the settings, since these belong to an account that isn't known at start. */
const lastLookFile = () => join(getCurrentDataPaths().hostUserData, "last-window.json");

function readLastLook(): Look {
  return { place: {}, dark: false, ...readJsonFileSafe<Partial<Look>>(lastLookFile()) };
}
