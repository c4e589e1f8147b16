// Controls a dictation from its beginning to the text. The page of the main window records the sound. This file decides
// where the text goes, and makes sure that people notice the end even if they use another application.
import { randomUUID } from "node:crypto";
import type { DictationCommitResult, DictationShownEvent } from "@velmora/shared/types/voice-dictation.ts";
import type { Host, HostWindow, Off } from "../../../host/host.ts";
import type { PanelHost } from "../windows/kept-panel.ts";
import { getVoiceDictationSettings } from "./dictation-settings.ts";
import { createIndicator } from "./indicator.ts";
import { onDocumentEnd } from "./page-end.ts";
import { createRecognition, type Recognition } from "./recognition.ts";
import { createTextInsertion } from "./text-insertion.ts";

/** How long the page may take to begin recording. */
const START_LIMIT_MS = 10_000;

export interface Dictation extends Recognition {
  toggleVoiceDictationWindow(options: { targetIsVelmora: boolean }): void;
  /**
   * Ends the dictation. A failure is shown as a notification of the system if the page is behind another application.
   */
  hideVoiceDictationWindow(failure?: string): void;
  commitVoiceDictationText(text: string): Promise<DictationCommitResult>;
  destroyVoiceDictationWindow(): void;
}

export interface DictationOptions {
  host: PanelHost & Pick<Host, "clipboard" | "paste" | "notify">;
  getMainWindow(): HostWindow | null;
  isSignedIn(): boolean;
}

export function createDictation({ host, getMainWindow, isSignedIn }: DictationOptions): Dictation {
  const indicator = createIndicator(host);
  const pasteTextAtCurrentCursor = createTextInsertion(host);
  let state: "idle" | "active" | "stopping" = "idle";
  let targetWasVelmora = false;
  let startLimit: NodeJS.Timeout | undefined;
  let unwatch: Off | undefined;

  const notify = (body: string) => host.notify.show({ title: "Velmora语音输入", body });
  const goesToComposer = (mode: string) => mode === "velmora-input" || (mode === "auto" && targetWasVelmora);

  function begin({ page }: HostWindow, targetIsVelmora: boolean): void {
    state = "active";
    targetWasVelmora = targetIsVelmora;
    // Ends the dictation if the page was reloaded, or doesn't answer in time: it would never end it by itself.
    // The page can't tell of it.
    const giveUp = () => {
      hide();
      notify("语音输入已中断，请重试");
    };
    unwatch = onDocumentEnd(page, giveUp);
    startLimit = setTimeout(giveUp, START_LIMIT_MS).unref();
    if (!targetIsVelmora) indicator.show();
    const routeToVelmoraInput = goesToComposer(getVoiceDictationSettings().outputMode);
    page.send("voice-dictation:shown", {
      routeToVelmoraInput,
      outputContextId: randomUUID(),
    } satisfies DictationShownEvent);
  }

  function hide(failure?: string): void {
    if (failure && state !== "idle" && !targetWasVelmora) notify(failure);
    state = "idle";
    clearTimeout(startLimit);
    unwatch?.();
    indicator.hide();
    getMainWindow()?.page.send("voice-dictation:state", { status: "idle" });
  }

  async function deliver(text: string): Promise<DictationCommitResult> {
    if (!text) return { mode: "clipboard", success: false, message: "没有可输出的语音文本" };
    const { outputMode } = getVoiceDictationSettings();
    const main = getMainWindow();
    if (main && goesToComposer(outputMode)) {
      main.page.send("voice-dictation:insert-text", { text });
      return { mode: "velmora-input", success: true, message: "已写入Velmora输入框" };
    }
    if (outputMode !== "auto") {
      await host.clipboard.writeText(text);
      return { mode: "clipboard", success: true, message: "已复制到剪贴板" };
    }
    await indicator.whenSettled();
    // What follows an English sentence there isn't known, but it's usually the next one.
    return (await pasteTextAtCurrentCursor(text.replace(/(?<=[a-z][.!?])$/i, " ")))
      ? { mode: "cursor", success: true, message: "已写入当前光标位置" }
      : { mode: "clipboard", success: true, message: "自动粘贴失败，已复制到剪贴板" };
  }

  return {
    ...createRecognition({
      onStart: () => clearTimeout(startLimit),
      onStop: indicator.setStopping,
      onVolume: indicator.setVolume,
      onText: indicator.setTranscript,
    }),
    toggleVoiceDictationWindow({ targetIsVelmora }) {
      const main = getMainWindow();
      if (!main || state === "stopping") return;
      if (state === "active") {
        state = "stopping";
        indicator.setStopping();
        main.page.send("voice-dictation:toggle-stop");
      } else if (isSignedIn()) {
        begin(main, targetIsVelmora);
      } else {
        notify("请先登录Velmora后使用语音输入");
      }
    },
    hideVoiceDictationWindow: hide,
    async commitVoiceDictationText(text) {
      const result = await deliver(text.trim());
      if (result.mode === "clipboard") notify(result.message);
      return result;
    },
    destroyVoiceDictationWindow() {
      hide();
      indicator.destroy();
    },
  };
}
