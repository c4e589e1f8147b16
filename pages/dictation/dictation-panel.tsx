import { Check, Square, X } from "lucide-react";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { uiCopy } from "../rules/ui-copy.ts";
import { IconButton } from "../ui/icon-button.tsx";
import type { DictationView } from "./dictation-view.ts";
import { panelHeight } from "./panel-height.ts";
import { StatusBadge } from "./status-badge.tsx";

interface DictationPanelProps {
  view: DictationView;
  onStop(): void;
  onClose(): void;
}

/** The page of the dictation window. It adapts the height of the window to the text. */
export default function DictationPanel({ view, onStop, onClose }: DictationPanelProps) {
  const { status, message, transcript, result, volume } = view;
  const page = useRef<HTMLDivElement>(null);
  const head = useRef<HTMLDivElement>(null);
  const text = useRef<HTMLParagraphElement>(null);
  const cap = useWindowHeight(page, head, text);
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the end of each new text
  useLayoutEffect(() => void text.current?.scrollIntoView({ block: "end" }), [transcript, cap]);

  return (
    <div ref={page} className="h-full overflow-hidden bg-page p-2">
      <section className="overflow-hidden rounded-xl border border-line bg-raised">
        <div ref={head}>
          <header className="flex items-center gap-3 px-3 py-2.5 [app-region:drag]">
            <StatusBadge status={status} volume={volume} />
            <div className="min-w-0 flex-1">
              <h1 className="font-medium text-sm">Velmora语音输入</h1>
              <p role="status" className="text-ink-soft text-xs">
                {message}
              </p>
            </div>
            {["opening", "recording", "stopping"].includes(status) && (
              <IconButton label="停止录音" icon={Square} onClick={onStop} />
            )}
            <IconButton label="关闭" icon={X} onClick={onClose} />
          </header>
          <div className="flex flex-wrap justify-between gap-x-3 border-line border-y bg-side px-3 py-1.5 text-ink-soft text-xs">
            <span>{uiCopy.dictationHint}</span>
            {result && (
              <span className="flex items-center gap-1 text-done">
                <Check aria-hidden className="size-3" />
                {result.message}
              </span>
            )}
          </div>
        </div>
        <div className="overflow-y-auto [scrollbar-width:none]" style={{ maxHeight: cap ?? undefined }}>
          <p ref={text} className="whitespace-pre-wrap break-words px-3 py-2 text-sm">
            {transcript || (
              <span className="text-ink-soft">{status === "idle" ? "等待 Ctrl+～ 唤起" : "请开始说话"}</span>
            )}
          </p>
        </div>
      </section>
    </div>
  );
}

type Part = RefObject<HTMLElement | null>;

/** Returns the maximum height of the text, or null if it fits. */
function useWindowHeight(page: Part, head: Part, text: Part): number | null {
  const [cap, setCap] = useState<number | null>(null);
  useEffect(() => {
    const parts = [page.current!, head.current!, text.current!] as const;
    let sent = 0;
    function measure(): void {
      const { paddingTop, paddingBottom } = getComputedStyle(parts[0]);
      const next = panelHeight({
        around: Number.parseFloat(paddingTop) + Number.parseFloat(paddingBottom) + parts[1].offsetHeight,
        text: parts[2].scrollHeight,
        screenHeight: screen.availHeight,
      });
      setCap((now) => (now !== null && next.cap !== null && Math.abs(now - next.cap) < 2 ? now : next.cap));
      if (next.height === sent) return;
      sent = next.height;
      pageBridge
        .resizeVoiceDictation({ height: sent })
        .catch((error) => console.error("[语音输入] 调整窗口失败:", error));
    }
    function onWindowResize(): void {
      sent = 0;
      measure();
    }
    const observer = new ResizeObserver(measure);
    for (const part of parts) observer.observe(part);
    window.addEventListener("resize", onWindowResize);
    return () => {
      observer.disconnect();
      window.removeEventListener("resize", onWindowResize);
    };
  }, [page, head, text]);
  return cap;
}
