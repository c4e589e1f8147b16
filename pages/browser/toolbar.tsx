import type { BrowserState } from "@velmora/shared/types/managed-browser.ts";
import { ArrowLeft, ArrowRight, CircleStop, ExternalLink, Minus, RotateCw, X } from "lucide-react";
import { type FormEvent, useState } from "react";
import { IconButton, ToolbarDivider } from "../ui/icon-button.tsx";
import { LoadingSpinner } from "../ui/spinner.tsx";
import { TextField } from "../ui/text-field.tsx";
import { attempt } from "./attempt.ts";

interface BrowserToolbarProps {
  sessionId: string;
  state: BrowserState | undefined;
  /** True until the risk notice is confirmed. */
  isLocked: boolean;
  onMinimize(): void;
  onClose(): void;
}

export function BrowserToolbar({ sessionId, state, isLocked, onMinimize, onClose }: BrowserToolbarProps) {
  const [address, setAddress] = useAddress(state);
  const { url = "", executionSource: source = "user" } = state ?? {};
  const go = (call: (sessionId: string) => Promise<unknown>) => () => attempt("导航", () => call(sessionId));
  const submit = (event: FormEvent) => {
    event.preventDefault();
    const typed = address.trim();
    if (typed) void attempt("导航", () => pageBridge.navigateAgentBrowser({ sessionId, url: typed }));
  };
  return (
    <form
      onSubmit={submit}
      className="flex min-h-11 shrink-0 flex-wrap items-center @max-sm:justify-between gap-0.5 px-2 py-1.5"
    >
      <IconButton
        label="后退"
        icon={ArrowLeft}
        disabled={isLocked || !state?.canGoBack}
        onClick={go(pageBridge.goBackAgentBrowser)}
      />
      <IconButton
        label="前进"
        icon={ArrowRight}
        disabled={isLocked || !state?.canGoForward}
        onClick={go(pageBridge.goForwardAgentBrowser)}
      />
      <IconButton label="重新查看" icon={RotateCw} disabled={isLocked} onClick={go(pageBridge.reloadAgentBrowser)} />
      {/* In a narrow panel, the address gets its own line below the buttons. */}
      <div className="relative @max-sm:order-last mx-1 min-w-0 flex-1 @max-sm:basis-full">
        <TextField
          aria-label="浏览器地址"
          placeholder="输入网址或搜索内容"
          spellCheck={false}
          disabled={isLocked}
          value={address}
          onChange={({ target }) => setAddress(target.value)}
          onFocus={({ target }) => target.select()}
          className="h-7 truncate pr-7 pl-2.5 text-xs"
        />
        {state?.loading && <LoadingSpinner size="sm" className="absolute top-2 right-2 text-ink-soft" />}
      </div>
      <IconButton
        label="在系统默认浏览器中打开当前网页"
        title="在系统默认浏览器中打开"
        icon={ExternalLink}
        disabled={!/^https?:\/\//.test(url)}
        onClick={() => attempt("在系统浏览器中打开", () => pageBridge.openExternal(url))}
      />
      {source !== "user" && (
        <IconButton
          label="停止后台任务"
          title={`停止当前${source === "automation" ? "定时任务" : "委派"}运行`}
          icon={CircleStop}
          className="text-danger hover:text-danger"
          onClick={() => attempt("停止后台 Agent ", () => pageBridge.stopAgent(sessionId))}
        />
      )}
      <ToolbarDivider />
      <IconButton label="最小化内置浏览器" title="最小化浏览器" icon={Minus} onClick={onMinimize} />
      <IconButton label="关闭内置浏览器" icon={X} onClick={onClose} />
    </form>
  );
}

/** The typed address is kept until the page or the tab changes. */
function useAddress(state: BrowserState | undefined): [string, (text: string) => void] {
  const { url = "", activeTabId = "" } = state ?? {};
  const [typed, setTyped] = useState({ url, activeTabId, text: url });
  if (typed.url !== url || typed.activeTabId !== activeTabId) setTyped({ url, activeTabId, text: url });
  return [typed.text, (text) => setTyped({ url, activeTabId, text })];
}
