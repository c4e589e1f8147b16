import { useAtomValue } from "jotai";
import { LoaderCircle, Mic, Square } from "lucide-react";
import { toast } from "sonner";
import { Button } from "../ui/button.tsx";
import { Tooltip } from "../ui/tooltip.tsx";
import { dictationStatusAtom } from "./dictation-view.ts";

const IDLE = { label: "语音输入", tooltip: "语音输入", icon: <Mic /> };
const LOOKS = {
  idle: IDLE,
  completed: IDLE,
  error: IDLE,
  opening: {
    label: "正在打开麦克风",
    tooltip: "正在打开麦克风，变红后再说话",
    icon: <Mic className="animate-pulse text-waiting" />,
  },
  recording: { label: "停止录音", tooltip: "停止录音并转文字", icon: <Square className="fill-current text-danger" /> },
  stopping: { label: "正在转文字", tooltip: "正在转文字", icon: <LoaderCircle className="animate-spin" /> },
};

interface VoiceDictationButtonProps {
  disabled?: boolean;
  className?: string;
}

/** The button that starts and stops dictation. The text is inserted into the field that last had the focus. */
export function VoiceDictationButton({ disabled = false, className }: VoiceDictationButtonProps) {
  const status = useAtomValue(dictationStatusAtom);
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
