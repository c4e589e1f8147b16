// A tool call that the person has to allow or deny.
import type { PermissionBehavior, PermissionRequest } from "@velmora/shared/types/agent-session.ts";
import { useAtomValue } from "jotai";
import { ShieldAlert, ShieldCheck, ShieldQuestion } from "lucide-react";
import { uiCopy } from "../../rules/ui-copy.ts";
import { pendingPermissionRequestsAtom } from "../../state/requests.ts";
import { Button } from "../../ui/button.tsx";
import { useCardKeys, useIsTextFocused } from "./card-keys.ts";
import { describeCall, formatToolName } from "./permission-text.ts";
import { RequestCard } from "./request-card.tsx";
import { useResponse } from "./use-response.ts";

interface PermissionBannerProps {
  sessionId: string;
  /** The card is part of a message in the conversation. It then doesn't react to keys. */
  embedded?: boolean;
}

export function PermissionBanner({ sessionId, embedded = false }: PermissionBannerProps) {
  const [request, ...others] = useAtomValue(pendingPermissionRequestsAtom).get(sessionId) ?? [];
  return (
    request && <PermissionCard sessionId={sessionId} embedded={embedded} request={request} waiting={others.length} />
  );
}

const FACES = {
  dangerous: { title: "危险操作需要确认", icon: <ShieldAlert className="text-waiting" /> },
  normal: { title: "需要确认", icon: <ShieldQuestion className="text-accent" /> },
  safe: { title: "需要确认", icon: <ShieldCheck className="text-done" /> },
};

interface PermissionCardProps {
  sessionId: string;
  embedded: boolean;
  request: PermissionRequest;
  waiting: number;
}

function PermissionCard({ sessionId, embedded, request, waiting }: PermissionCardProps) {
  const { requestId, dangerLevel, sdkTitle, sdkDescription, allowAlways } = request;
  const { isSubmitting, respond, stop } = useResponse({
    sessionId,
    cell: pendingPermissionRequestsAtom,
    logLabel: "[PermissionBanner] 响应失败:",
  });
  const answer = (behavior: PermissionBehavior, alwaysAllow = false) =>
    void respond(requestId, () => pageBridge.respondPermission({ requestId, behavior, alwaysAllow }));
  const hasKeys = useCardKeys(sessionId, "permission", { requestId, isEmbedded: embedded }, (key) => {
    if (key === "Enter") answer("allow");
    return key === "Enter";
  });

  const isTextFocused = useIsTextFocused();
  const ownHint = isTextFocused ? "Shift+Tab 选择" : "Enter 允许";

  const { code, line } = describeCall(request);
  return (
    <RequestCard
      step={hasKeys ? requestId : undefined}
      {...FACES[dangerLevel]}
      waiting={waiting}
      aside={<code className="truncate font-mono text-ink-soft text-xs">{formatToolName(request)}</code>}
      closeLabel={uiCopy.closePermission}
      onClose={() => void stop()}
      enter={isTextFocused ? undefined : "允许"}
      hint={embedded ? "选择是否允许此专员执行" : ownHint}
      actions={
        <>
          <Button variant="outline" size="sm" aria-disabled={isSubmitting} onClick={() => answer("deny")}>
            拒绝
          </Button>
          {allowAlways !== false && (
            <Button variant="outline" size="sm" aria-disabled={isSubmitting} onClick={() => answer("allow", true)}>
              {uiCopy.alwaysAllow}
            </Button>
          )}
          <Button size="sm" aria-disabled={isSubmitting} onClick={() => answer("allow")}>
            允许
          </Button>
        </>
      }
    >
      <div className="flex select-text flex-col gap-1.5 text-sm">
        {sdkTitle && <p className="whitespace-pre-wrap">{sdkTitle}</p>}
        {sdkDescription && sdkDescription !== sdkTitle && <p className="text-ink-soft">{sdkDescription}</p>}
        {code && (
          <pre className="max-h-30 overflow-y-auto whitespace-pre-wrap break-words rounded-lg bg-side px-3 py-2 font-mono text-[13px] leading-5">
            {code}
          </pre>
        )}
        {line && <p>{line}</p>}
      </div>
    </RequestCard>
  );
}
