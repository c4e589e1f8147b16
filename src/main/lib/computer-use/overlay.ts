// Shows on all displays what the agent is doing on the desktop. There is one overlay for all sessions, which shows the
// most important step. Errors here never stop the agent.
import { isDeepStrictEqual } from "node:util";
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";
import type { Display, Host } from "../../../host/host.ts";
import type { Notice } from "./overlay-page.ts";
import { OverlayWindows } from "./overlay-windows.ts";

export type OverlayMode = "foreground" | "background";

const KEPT_ACTIVITIES = 3;
const SHOWN_HISTORY = 2;
/** Displays are checked regularly, because there is no event for their changes. */
const DISPLAY_CHECK_MS = 2000;

const LOOKS = {
  foreground: { headline: "Velmora正在控制你的屏幕", hint: "请暂勿操作键鼠 · 对话中可停止" },
  background: { headline: "Velmora正在后台处理", hint: "可以继续操作 · 对话中可停止" },
};

interface Entry {
  step: number;
  /** Oldest first. */
  recent: string[];
  busy: boolean;
  mode: OverlayMode;
  stopListening(): void;
}

export class Overlay {
  readonly #host: Pick<Host, "panels" | "displays">;
  /** The session with the latest step is the last one. */
  readonly #entries = new Map<string, Entry>();
  /** Undefined while the overlay is hidden. */
  #up: { timer: NodeJS.Timeout; displays?: Display[]; windows?: OverlayWindows } | undefined;
  readonly #inOrder = oneAtATime();

  constructor(host: Pick<Host, "panels" | "displays">) {
    this.#host = host;
  }

  /**
   * Adds a step. Resolves when it is shown and the other application has the focus again, since only then may input be
   * sent. Never fails.
   */
  async show(sessionId: string, activity: string, signal: AbortSignal, mode: OverlayMode): Promise<void> {
    if (signal.aborted) return;
    const previous = this.#take(sessionId);
    const hide = () => this.hide(sessionId);
    signal.addEventListener("abort", hide, { once: true });
    this.#entries.set(sessionId, {
      step: (previous?.step ?? 0) + 1,
      recent: [...(previous?.recent ?? []), activity].slice(-KEPT_ACTIVITIES),
      busy: true,
      mode,
      stopListening: () => signal.removeEventListener("abort", hide),
    });
    if (!this.#host.panels.available()) return;
    this.#up ??= { timer: setInterval(() => this.#checkDisplays(), DISPLAY_CHECK_MS).unref() };
    await this.#update({ followsDisplays: true });
  }

  finish(sessionId: string): void {
    const entry = this.#entries.get(sessionId);
    if (!entry) return;
    entry.busy = false;
    void this.#update();
  }

  hide(sessionId: string): void {
    if (!this.#take(sessionId)) return;
    if (this.#entries.size > 0) return void this.#update();
    clearInterval(this.#up?.timer);
    this.#up?.windows?.destroy();
    this.#up = undefined;
  }

  clear(): void {
    for (const sessionId of this.#entries.keys()) this.hide(sessionId);
  }

  #take(sessionId: string): Entry | undefined {
    const entry = this.#entries.get(sessionId);
    entry?.stopListening();
    this.#entries.delete(sessionId);
    return entry;
  }

  /** Not during a step, because a new window would take the focus and with it the keys of that step. */
  #checkDisplays(): void {
    if (![...this.#entries.values()].some(({ busy }) => busy)) void this.#update({ followsDisplays: true });
  }

  /** Updates run one after another, and each shows the latest entries. */
  #update({ followsDisplays = false } = {}): Promise<void> {
    const up = this.#up;
    const attempt = async (failure: string, step: () => Promise<unknown>) => {
      try {
        if (up && up === this.#up) await step();
      } catch (error) {
        if (up !== this.#up) return;
        console.error(`[电脑操作提示] ${failure}，已清理提示层:`, error);
        this.clear();
      }
    };
    return this.#inOrder(async () => {
      if (followsDisplays) await attempt("窗口加载失败", () => this.#followDisplays());
      await attempt("进度渲染失败", async () => up?.windows?.show(describeProgress([...this.#entries.values()])));
    });
  }

  async #followDisplays(): Promise<void> {
    const up = this.#up!;
    const displays = await this.#host.displays.all();
    if (up !== this.#up || (up.windows?.areAlive() && isDeepStrictEqual(displays, up.displays))) return;
    up.windows?.destroy();
    up.displays = displays;
    up.windows = new OverlayWindows(this.#host.panels);
    await up.windows.open(displays);
  }
}

function describeProgress(entries: readonly Entry[]): Notice {
  const controlling = entries.findLast(({ busy, mode }) => busy && mode === "foreground");
  const { step, recent, busy } = controlling ?? entries.at(-1)!;
  const done = (busy ? recent.slice(0, -1) : recent).slice(-SHOWN_HISTORY);
  return {
    ...LOOKS[controlling ? "foreground" : "background"],
    isForeground: controlling !== undefined,
    status: busy ? `第 ${step} 步 · 正在${recent.at(-1)}` : "正在准备下一步操作…",
    history: done.map((activity) => `✓ 已${activity}`).join("   ·   "),
  };
}
