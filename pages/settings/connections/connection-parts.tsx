// Small components that all connection pages use.
import type { WeChatStatus } from "@velmora/shared/types/chat-bridges.ts";
import { Check, ChevronRight, Copy, ExternalLink } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { toast } from "sonner";
import { copyText } from "../../rendering/code/copy-text.ts";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { SettingsCard } from "../../ui/settings-layout.tsx";
import { LoadingSpinner } from "../../ui/spinner.tsx";

export type ConnectionStatus = WeChatStatus["status"];

const STATUS_STYLES: Record<ConnectionStatus, { dot: string; label: string }> = {
  disconnected: { dot: "bg-ink-soft/45", label: "还没接通" },
  waiting_scan: { dot: "animate-breathe bg-waiting", label: "等你拿起手机扫码…" },
  scanned: { dot: "animate-breathe bg-running", label: "扫好了，等手机确认…" },
  connecting: { dot: "animate-breathe bg-waiting", label: "正在接通…" },
  connected: { dot: "bg-done", label: "连接就绪" },
  error: { dot: "bg-danger", label: "连接遇到了问题" },
};

interface StatusProps {
  status: ConnectionStatus;
  /** Shown instead of the status's own label. */
  label?: string;
}

export function StatusDot({ status, label = STATUS_STYLES[status].label }: StatusProps) {
  const { dot } = STATUS_STYLES[status];
  return <i role="img" aria-label={label} className={classNames("size-2 shrink-0 rounded-full", dot)} />;
}

export function StatusLabel({ status, label = STATUS_STYLES[status].label }: StatusProps) {
  const { dot } = STATUS_STYLES[status];
  return (
    <span className="flex shrink-0 items-center gap-1.5 text-ink-soft text-xs">
      <i className={classNames("size-2 rounded-full", dot)} />
      {label}
    </span>
  );
}

export function Loading() {
  return (
    <div className="grid place-items-center py-16 text-ink-soft">
      <LoadingSpinner />
    </div>
  );
}

export function Empty({ children }: { children: ReactNode }) {
  return (
    <p className="rounded-lg border border-line border-dashed px-4 py-8 text-center text-ink-soft text-xs">
      {children}
    </p>
  );
}

export function Code({ children }: { children: string }) {
  return <code className="wrap-anywhere rounded bg-hover px-1 py-0.5 font-mono text-[11px] text-ink">{children}</code>;
}

/** Opens the link in the system's browser. */
export function ExternalLinkButton({ url, children }: { url: string; children: ReactNode }) {
  const open = () => pageBridge.openExternal(url).catch((error) => console.error("[消息连接] 打开链接失败:", error));
  return (
    <button
      type="button"
      onClick={open}
      className="mr-0.5 inline-flex items-center gap-0.5 text-accent hover:underline"
    >
      {children}
      <ExternalLink className="size-3" />
    </button>
  );
}

export interface GuideStep {
  title: string;
  text: ReactNode;
}

export function GuideSteps({ steps }: { steps: readonly GuideStep[] }) {
  return (
    <SettingsCard divided={false}>
      <ol className="flex flex-col gap-4 p-4">
        {steps.map(({ title, text }, index) => (
          <li key={title} className="flex gap-3">
            <span className="grid size-5 shrink-0 place-items-center rounded-full bg-accent/12 font-medium text-accent text-xs">
              {index + 1}
            </span>
            <div className="min-w-0 flex-1">
              <h4 className="font-medium text-sm leading-5">{title}</h4>
              <div className="mt-1 space-y-2 text-ink-soft text-xs leading-5">{text}</div>
            </div>
          </li>
        ))}
      </ol>
    </SettingsCard>
  );
}

interface FoldToggleProps {
  isOpen: boolean;
  onChange: (isOpen: boolean) => void;
  /** The labels for the closed and the open state. */
  labels: [string, string];
}

export function FoldToggle({ isOpen, onChange, labels }: FoldToggleProps) {
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={() => onChange(!isOpen)}
      className="flex items-center gap-1 text-ink-soft text-xs hover:text-ink"
    >
      <ChevronRight className={classNames("size-3.5 transition-transform", isOpen && "rotate-90")} />
      {labels[Number(isOpen)]}
    </button>
  );
}

const COPIED_MS = 2000;

interface CopyButtonProps {
  text: string;
  label: string;
  copiedLabel: string;
  notice: string;
  className?: string;
}

export function CopyTextButton({ text, label, copiedLabel, notice, className }: CopyButtonProps) {
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (!copiedAt) return;
    const timer = setTimeout(() => setCopiedAt(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copiedAt]);
  const copy = async () => {
    try {
      await copyText(text);
      setCopiedAt(Date.now());
      toast.success(notice);
    } catch {
      toast.error("没能复制，请再试一次");
    }
  };
  return (
    <Button
      variant="outline"
      size="sm"
      onClick={copy}
      className={classNames(copiedAt > 0 && "border-done text-done", className)}
    >
      {copiedAt ? <Check /> : <Copy />}
      {copiedAt ? copiedLabel : label}
    </Button>
  );
}
