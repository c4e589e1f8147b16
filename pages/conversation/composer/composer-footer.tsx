import { useAtomValue } from "jotai";
import { SquareSlash } from "lucide-react";
import type { ReactNode } from "react";
import { VoiceDictationButton } from "../../dictation/voice-dictation-button.tsx";
import { Button } from "../../ui/button.tsx";
import { Tooltip } from "../../ui/tooltip.tsx";
import { sessionAtomFamily } from "../session.ts";
import { FastModeButton } from "./models/fast-mode-button.tsx";
import { ModelPicker } from "./models/model-picker.tsx";
import { PermissionModeSelector } from "./models/permission-mode-selector.tsx";
import { useReasoningCapability } from "./models/reasoning.ts";
import { ReasoningLevelMenu } from "./models/reasoning-level-menu.tsx";

interface ComposerFooterProps {
  sessionId: string;
  /** The button for the attachments. Empty if it is shown elsewhere. */
  attachments: ReactNode;
  runControls: ReactNode;
  onOpenCommands(): void;
}

/** The settings for the next run, and the buttons that start and control it. */
export function ComposerFooter({ sessionId, attachments, runControls, onOpenCommands }: ComposerFooterProps) {
  const { channelId, hasUsableModel, isReadOnly, modelId } = useAtomValue(sessionAtomFamily(sessionId));
  useReasoningCapability(sessionId);
  return (
    <div className="flex @max-xs:flex-wrap items-center justify-between gap-2 px-2 pb-2">
      <div className="flex shrink-0 items-center">
        {attachments}
        <VoiceDictationButton disabled={isReadOnly} />
        <FastModeButton sessionId={sessionId} />
        <PermissionModeSelector sessionId={sessionId} />
        <ReasoningLevelMenu sessionId={sessionId} />
        <Tooltip content="调用技能、MCP 工具、引用文件等（也可直接输入 /）">
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label="调用技能、MCP 工具等"
            disabled={!channelId || !hasUsableModel || isReadOnly}
            onClick={onOpenCommands}
          >
            <SquareSlash />
          </Button>
        </Tooltip>
      </div>
      <div className="ml-auto flex min-w-0 items-center gap-1.5">
        {isReadOnly ? (
          <span className="truncate text-ink-soft text-xs">固定模型 · {modelId ?? "—"}</span>
        ) : (
          <ModelPicker sessionId={sessionId} />
        )}
        {runControls}
      </div>
    </div>
  );
}
