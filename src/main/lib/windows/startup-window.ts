// The small window that tells which stage of the start is running, until the main window shows itself. Its page has no
// bridge: the core writes the one line that changes.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Host, HostWindow } from "../../../host/host.ts";
import { dataAddress } from "./plain-page.ts";

export interface StartupWindow {
  /** Returns when the window can be seen. Called again, it waits for the same window. */
  show(): Promise<void>;
  /** Returns at once; without a window nothing happens. */
  say(text: string): void;
  /** Never ends the program, as a person's closing does. The browser ends with its last window, so another must stand. */
  dismiss(): void;
}

export function createStartupWindow(host: Pick<Host, "app" | "windows" | "shell">): StartupWindow {
  let opening: Promise<void> | undefined;
  let window: HostWindow | null = null;
  let text = "正在确认登录状态…";

  async function open(): Promise<void> {
    const icon = readFileSync(join(host.app.resourcesFolder, host.app.packaged ? "icon.png" : "personal-icon.png"));
    const opened = await host.windows.create({
      url: dataAddress(startupPage(icon.toString("base64"))),
      width: 460,
      height: 320,
      title: "Velmora个人版",
      background: host.shell.prefersDark() ? "#24241f" : "#f8f5ec",
    });
    window = opened;
    opened.on("closed", () => {
      if (window !== opened) return;
      window = null;
      host.app.quit();
    });
    await new Promise<void>((resolve, reject) => {
      opened.on("ready", resolve);
      opened.page.on("failed", (reason) => reject(new Error(reason)));
    });
    write();
  }

  function write(): void {
    const script = `document.getElementById("startup-detail").textContent = ${JSON.stringify(text)}`;
    // Only a hint: nothing waits for it.
    window?.page.run(script).catch(() => {});
  }

  return {
    show: () => (opening ??= open()),
    say(next) {
      text = next;
      write();
    },
    dismiss() {
      const dismissed = window;
      window = null;
      dismissed?.destroy();
    },
  };
}

const startupPage = (icon: string): string => `<!doctype html>
<html lang="zh-CN">
  <head>
    <meta charset="utf-8" />
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'" />
    <title>正在打开Velmora</title>
    <link rel="icon" href="data:image/png;base64,${icon}" />
    <style>
      :root { color-scheme: light dark; --page: #f8f5ec; --ink: #2b2822; --soft: #6b6456; --accent: #2f5f55 }
      @media (prefers-color-scheme: dark) {
        :root { --page: #24241f; --ink: #e8e5de; --soft: #a5a198; --accent: #8fc7b6 }
      }
      html { background: var(--page) }
      body {
        box-sizing: border-box; height: 100vh; margin: 0; padding: 28px 32px; display: flex; flex-direction: column;
        color: var(--ink); font: 14px/20px system-ui, "Noto Sans SC", "Noto Sans CJK SC", "PingFang SC",
          "Microsoft YaHei", sans-serif; cursor: default; user-select: none;
      }
      header { display: flex; align-items: center; gap: 10px; font-size: 16px; font-weight: 600 }
      header small { font-size: 12px; font-weight: 400; color: var(--soft) }
      img { width: 30px; height: 30px }
      h1 { margin: auto 0 12px; font-size: 20px; line-height: 28px; font-weight: 600 }
      p { margin: 0; display: flex; align-items: center; gap: 10px }
      p::before {
        content: ""; width: 12px; height: 12px; border: 2px solid var(--accent); border-right-color: transparent;
        border-radius: 50%; animation: turn 1s linear infinite;
      }
      footer { margin-top: auto; font-size: 12px; color: var(--soft) }
      @keyframes turn { to { transform: rotate(1turn) } }
      @media (prefers-reduced-motion: reduce) { p::before { animation: none } }
    </style>
  </head>
  <body>
    <header><img alt="" src="data:image/png;base64,${icon}" /><span>Velmora <small>个人版</small></span></header>
    <h1>正在打开你的工作台</h1>
    <p><span id="startup-detail" role="status">正在确认登录状态…</span></p>
    <footer>准备完成后会自动进入，请稍候。</footer>
  </body>
</html>`;
