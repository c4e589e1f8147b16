// The composer's button for the model's reasoning level.
import { useAtomValue, useStore } from "jotai";
import { Brain } from "lucide-react";
import { Button } from "../../../ui/button.tsx";
import { classNames } from "../../../ui/class-names.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui/popover.tsx";
import { Slider } from "../../../ui/slider.tsx";
import { Switch } from "../../../ui/switch.tsx";
import { REASONING_LEVEL_LABELS, reasoningAtomFamily } from "./reasoning.ts";
import { setSessionReasoningLevel } from "./run-settings.ts";
import { useHoverPopover } from "./use-hover-popover.ts";

export function ReasoningLevelMenu({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const { isAvailable, levels, level: stored, mode } = useAtomValue(reasoningAtomFamily(sessionId));
  const popover = useHoverPopover();
  if (!isAvailable) return null;

  const level = levels.includes(stored) ? stored : levels[0]!;
  const label = REASONING_LEVEL_LABELS[level];
  const isOn = level !== "off";
  const change = (next = level) => void setSessionReasoningLevel(store, sessionId, next);
  return (
    <Popover open={popover.isOpen} onOpenChange={popover.onOpenChange}>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label="思考深度"
          aria-description={label}
          aria-pressed={isOn}
          className="gap-1.5 px-2 font-normal"
          {...popover.buttonEvents}
        >
          <Brain className={classNames(isOn && "text-accent")} />
          <span className="@max-2xl:hidden">深度 · {label}</span>
        </Button>
      </PopoverTrigger>
      <PopoverContent side="top" className="w-72 p-3 text-sm" {...popover.contentEvents}>
        {levels.length === 2 && levels.includes("off") ? (
          <div className="flex items-center justify-between">
            思考模式
            <Switch
              label="思考模式"
              on={isOn}
              onChange={(on) => change(on ? levels.find((other) => other !== "off") : "off")}
            />
          </div>
        ) : (
          <>
            <p className="mb-2 flex justify-between">
              {mode === "adaptive" ? "自适应思考深度" : "思考深度"}
              <span className="text-ink-soft">{label}</span>
            </p>
            <Slider
              thumbAriaLabel="思考深度"
              min={0}
              max={levels.length - 1}
              step={1}
              value={[levels.indexOf(level)]}
              onValueChange={([position = 0]) => change(levels[position])}
            />
            <p aria-hidden className="mt-1 flex justify-between text-ink-soft text-xs">
              {levels.map((offered) => (
                <span key={offered}>{REASONING_LEVEL_LABELS[offered]}</span>
              ))}
            </p>
            {!levels.includes("off") && <p className="mt-2 text-ink-soft text-xs">此模型始终开启思考</p>}
          </>
        )}
      </PopoverContent>
    </Popover>
  );
}
