// The notice about the risks of the managed browser, shown before it opens its first web page. It is confirmed once for
// all sessions.
import {
  BROWSER_RISK_DISCLAIMER_VERSION,
  hasAcknowledgedBrowserRiskDisclaimer,
} from "@velmora/shared/config/browser-risk-notice.ts";
import { useAtomValue, useStore } from "jotai";
import { useState } from "react";
import { removeMapKey } from "../state/collections.ts";
import { settingsAtom, settingsReadAtom } from "../state/settings.ts";
import { Button } from "../ui/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../ui/dialog.tsx";
import { attempt } from "./attempt.ts";
import { pendingBrowserLinkAtom } from "./cells.ts";
import { loadLink } from "./link-opener.tsx";

interface RiskNoticeProps {
  isOpen: boolean | undefined;
  isConfirming: boolean;
  onConfirm(): void;
  onDismiss(): void;
}

export function RiskNotice({ isOpen, isConfirming, onConfirm, onDismiss }: RiskNoticeProps) {
  return (
    <Dialog open={isOpen} onOpenChange={() => isConfirming || onDismiss()}>
      <DialogContent role="alertdialog" hideClose>
        <DialogTitle>首次使用内置浏览器</DialogTitle>
        <DialogDescription asChild>
          <div className="mt-3 flex flex-col gap-2.5 leading-relaxed">
            <p>
              Velmora Agent 可以在浏览器中读取、搜索、点击和输入。部分平台可能将这些行为或高频操作识别为自动化活动。
            </p>
            <p>
              这可能导致验证码、限流、功能限制、账号风控，严重时可能造成账号处罚或封禁。请自行了解并遵守目标平台规则，并自行承担相应风险。
            </p>
            <p>Velmora不会保证第三方平台接受这些操作；请避免不必要的高频互动，并在重要操作前核对页面状态。</p>
          </div>
        </DialogDescription>
        <DialogFooter>
          <Button variant="outline" disabled={isConfirming} onClick={onDismiss}>
            暂不使用
          </Button>
          <Button disabled={isConfirming} onClick={onConfirm}>
            {isConfirming ? "正在确认…" : "我已知悉并承担风险"}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/** `isAcknowledged` is undefined while the setting is being loaded. */
export function useRiskNotice(sessionId: string) {
  const store = useStore();
  const settings = useAtomValue(settingsAtom);
  const isAcknowledged = useAtomValue(settingsReadAtom) ? hasAcknowledgedBrowserRiskDisclaimer(settings) : undefined;
  const [isConfirming, setConfirming] = useState(false);

  async function openPendingLink(url: string): Promise<void> {
    await attempt("打开待处理链接", async () => {
      const state = await pageBridge.getAgentBrowserState(sessionId);
      if (!state) throw new Error("浏览器已经关闭。");
      await loadLink(sessionId, state, url);
    });
    store.set(pendingBrowserLinkAtom, (links) => removeMapKey(links, sessionId));
  }

  async function confirm(): Promise<void> {
    setConfirming(true);
    await attempt("保存风险告知确认", async () => {
      // Not shown before it is saved, since the core opens no page until then.
      await pageBridge.updateSettings({ browserRiskDisclaimerVersion: BROWSER_RISK_DISCLAIMER_VERSION });
      const link = store.get(pendingBrowserLinkAtom).get(sessionId);
      await (link ? openPendingLink(link) : pageBridge.openAgentBrowser(sessionId));
    });
    setConfirming(false);
  }

  return { isAcknowledged, isConfirming, confirm };
}
