import type { DictationStateEvent } from "@velmora/shared/types/voice-dictation.ts";
import { LoaderCircle, Mic, Square } from "lucide-react";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { Button } from "../ui/button.tsx";
import { Tooltip } from "../ui/tooltip.tsx";

const IDLE = { label: "语音输入", tooltip: "语音输入", icon: <Mic /> };
const LOOKS = {
  idle: IDLE,
  error: IDLE,
  recording: { label: "停止录音", tooltip: "停止录音并转文字", icon: <Square className="fill-current text-danger" /> },
  stopping: { label: "正在转文字", tooltip: "正在转文字", icon: <LoaderCircle className="animate-spin" /> },
};

interface VoiceDictationButtonProps {
  disabled?: boolean;
  className?: string;
}

/** The button that starts and stops dictation. The text is inserted into the field that last had the focus. */
export function VoiceDictationButton({ disabled = false, className }: VoiceDictationButtonProps) {
  const [status, setStatus] = useState<DictationStateEvent["status"]>("idle");
  useEffect(() => pageBridge.onVoiceDictationState((state) => setStatus(state.status)), []);
  const { label, tooltip, icon } = LOOKS[status];
  return (
    <Tooltip content={tooltip}>
      <Button
        variant="ghost"
        size="icon-sm"
        className={className}
        aria-label={label}
        disabled={disabled || status === "stopping"}
        onClick={toggle}
      >
        {icon}
      </Button>
    </Tooltip>
  );
}

async function toggle(): Promise<void> {
  try {
    await pageBridge.toggleVoiceDictation();
  } catch (error) {
    console.error("[语音输入] 唤起浮窗失败:", error);
    toast.error("唤起语音输入失败");
  }
}
