// The button that switches between plan mode and working without a plan.
import { VELMORA_PERMISSION_MODE_CONFIG } from "@velmora/shared/config/permission-modes.ts";
import { useAtomValue, useStore } from "jotai";
import { ListChecks, Zap } from "lucide-react";
import { FOCUS_INPUT_EVENT } from "../../../state/composer-focus.ts";
import { Button } from "../../../ui/button.tsx";
import { Tooltip } from "../../../ui/tooltip.tsx";
import { sessionAtomFamily } from "../../session.ts";
import { cyclePermissionMode } from "./run-settings.ts";

export function PermissionModeSelector({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const { isPlanning, permissionMode } = useAtomValue(sessionAtomFamily(sessionId));
  const { label } = VELMORA_PERMISSION_MODE_CONFIG[isPlanning ? "plan" : "bypassPermissions"];
  // The agent may also enter plan mode by itself. The permission mode, which is described here, stays the same then.
  const { description } = VELMORA_PERMISSION_MODE_CONFIG[permissionMode];
  const onClick = () => {
    void cyclePermissionMode(store, sessionId);
    requestAnimationFrame(() => window.dispatchEvent(new CustomEvent(FOCUS_INPUT_EVENT)));
  };
  const hint = (
    <>
      <b className="font-medium">{label}</b>
      <span className="block">{description}</span>
      <span className="block opacity-70">点击切换模式</span>
    </>
  );
  return (
    <Tooltip side="bottom" content={hint}>
      <Button variant="ghost" size="sm" aria-label={label} className="gap-1.5 px-2 font-normal" onClick={onClick}>
        {isPlanning ? <ListChecks className="text-accent" /> : <Zap />}
        <span className="@max-2xl:hidden">{label}</span>
      </Button>
    </Tooltip>
  );
}
