// The fields for when a task runs, and how many times at most.
import { WEEKDAY_NAMES } from "@velmora/shared/utils/automation-rules.ts";
import { type ChangeEvent, type KeyboardEvent, useEffect, useEffectEvent, useState } from "react";
import { toast } from "sonner";
import { Button } from "../ui/button.tsx";
import { Choice } from "../ui/choice.tsx";
import { Field } from "../ui/field.tsx";
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from "../ui/popover.tsx";
import { TextField } from "../ui/text-field.tsx";
import { parseDateTimeLocalValue, toDateTimeLocalValue, withScheduleType } from "./automation-draft.ts";
import { FIRST_UNCERTAIN_DAY } from "./automation-texts.ts";
import type { TaskForm } from "./task-form.ts";

const SCHEDULE_OPTIONS = [
  { value: "interval", label: "每隔一段时间" },
  { value: "daily", label: "每天定点" },
  { value: "weekly", label: "每周定点" },
  { value: "monthly", label: "每月定点" },
  { value: "once", label: "仅运行一次" },
] as const;

const AUTOMATION_WEEKDAY_OPTIONS = ([1, 2, 3, 4, 5, 6, 0] as const).map((day) => ({
  value: String(day),
  label: WEEKDAY_NAMES[day],
}));
const HOW_TO_RUN_NOW = "请选一个将来的时间。要马上运行，请点「运行一次」。";
const DAYS = Array.from({ length: 31 }, (_, index) => index + 1);

export function ScheduleFields({ form }: { form: TaskForm }) {
  const { scheduleType, maxRuns } = form.draft;
  const setLimit = (limit: number) => form.change({ maxRuns: limit >= 1 ? Math.floor(limit) : undefined });
  return (
    <>
      <Field label="运行频率">
        <Choice
          aria-label="运行频率"
          value={scheduleType}
          options={SCHEDULE_OPTIONS}
          onChange={(kind) => form.change(withScheduleType(form.draft, kind))}
        />
      </Field>
      <FieldsOfKind form={form} />
      {scheduleType !== "once" && (
        <Field
          label="运行次数上限"
          note="留空表示不限次。按计划执行的次数计（成功 / 失败都算，手动运行不算），达到上限后任务自动停用。改动上限后从零计起。"
        >
          <NumberField label="运行次数上限" placeholder="不限" value={maxRuns} onChange={setLimit} />
          次后停止
        </Field>
      )}
    </>
  );
}

function FieldsOfKind({ form }: { form: TaskForm }) {
  const { scheduleType, intervalMinutes, timeOfDay, dayOfWeek, dayOfMonth = 1, scheduledAt } = form.draft;
  const time = <TimeField value={timeOfDay} onChange={(text) => text && form.change({ timeOfDay: text })} />;
  switch (scheduleType) {
    case "daily":
      return <Field label="时刻">{time}</Field>;
    case "weekly":
      return (
        <Field label="每周">
          <Choice
            aria-label="每周"
            value={String(dayOfWeek)}
            options={AUTOMATION_WEEKDAY_OPTIONS}
            onChange={(day) => form.change({ dayOfWeek: Number(day) })}
          />
          {time}
        </Field>
      );
    case "monthly":
      return (
        <Field
          label="每月"
          note={dayOfMonth >= FIRST_UNCERTAIN_DAY && `如当月无 ${dayOfMonth} 日，将在当月最后一天执行`}
        >
          <DayPicker day={dayOfMonth} onPick={(day) => form.change({ dayOfMonth: day })} />
          {time}
        </Field>
      );
    case "once":
      return (
        <Field
          label="运行时间"
          note={'任务将在该时刻运行一次后自动完成。适合"X 小时/天后跑一次"或某个具体时间点的一次性任务。'}
        >
          <DateTimeField value={scheduledAt} onChange={(time) => form.change({ scheduledAt: time })} />
        </Field>
      );
    default:
      return (
        <IntervalField minutes={intervalMinutes} onChange={(minutes) => form.change({ intervalMinutes: minutes })} />
      );
  }
}

/** An invalid interval stays in the field and isn't saved. Other fields are still saved. */
function IntervalField({ minutes, onChange }: { minutes: number | undefined; onChange(minutes: number): void }) {
  const [refused, setRefused] = useState<number>();
  const take = (typed: number) => {
    const isPossible = Number.isInteger(typed) && typed >= 1;
    setRefused(isPossible || typed === 0 ? undefined : typed);
    if (isPossible) onChange(typed);
  };
  const note = refused !== undefined && (
    <span role="alert" className="text-danger">
      {`间隔要是整数分钟，至少 1 分钟。现在仍是 ${minutes} 分钟一次。`}
    </span>
  );
  return (
    <Field label="运行间隔（分钟）" note={note}>
      <NumberField label="运行间隔（分钟）" value={refused ?? minutes} onChange={take} />
      分钟一次
    </Field>
  );
}

interface NumberFieldProps {
  label: string;
  placeholder?: string;
  value: number | undefined;
  /** Called with 0 for an empty field. */
  onChange(value: number): void;
}

function NumberField({ label, placeholder, value, onChange }: NumberFieldProps) {
  const { typed, handlers } = useTyped((text) => onChange(Number(text)));
  return (
    <TextField
      type="number"
      min={1}
      aria-label={label}
      placeholder={placeholder}
      value={typed ?? value ?? ""}
      {...handlers}
    />
  );
}

function TimeField({ value, onChange }: { value: string | undefined; onChange(time: string): void }) {
  const { typed, handlers } = useTyped(onChange);
  return <TextField type="time" aria-label="时刻" value={typed ?? value} {...handlers} />;
}

function DateTimeField({ value, onChange }: { value: number | undefined; onChange(time: number | undefined): void }) {
  const { typed, handlers } = useTyped((text, isDone) => {
    const time = parseDateTimeLocalValue(text);
    // A task with a past date would run immediately, which people don't expect.
    if (!time || time >= Date.now()) onChange(time);
    // What was saved while typing may have come meanwhile.
    else if (isDone && time !== value) toast.error("这个时刻已经过去", { description: HOW_TO_RUN_NOW });
  });
  return (
    <TextField
      type="datetime-local"
      aria-label="运行时间"
      max="9999-12-31T23:59"
      value={typed ?? toDateTimeLocalValue(value)}
      {...handlers}
    />
  );
}

const TYPING_PAUSE_MS = 1000;

/**
 * Applies the typed text after a pause in the typing, because an incomplete value must not be saved: while typing "30",
 * the field contains 3. An emptied field, or a date in the past, may still be completed. So they only count when the
 * field loses the focus: `isDone` is true then.
 */
function useTyped(take: (text: string, isDone: boolean) => void) {
  const [typed, setTyped] = useState<string>();
  const commit = () => {
    setTyped(undefined);
    if (typed !== undefined) take(typed, true);
  };
  const leave = useEffectEvent(commit);
  const pause = useEffectEvent(() => typed && take(typed, false));
  useEffect(() => {
    const timer = typed && setTimeout(() => pause(), TYPING_PAUSE_MS);
    return () => clearTimeout(timer || undefined);
  }, [typed]);
  useEffect(() => {
    const end = () => leave();
    // Before the form saves a last time.
    window.addEventListener("beforeunload", end, { capture: true });
    return () => {
      window.removeEventListener("beforeunload", end, { capture: true });
      end();
    };
  }, []);
  const handlers = {
    onBlur: commit,
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => setTyped(target.value),
    onKeyDown: ({ key }: KeyboardEvent) => key === "Enter" && commit(),
  };
  return { typed, handlers };
}

function DayPicker({ day, onPick }: { day: number; onPick(day: number): void }) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button variant="outline" className="w-24">{`${day} 号`}</Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="grid w-auto grid-cols-7 gap-0.5 text-center text-xs">
        {DAYS.map((each) => (
          <PopoverClose key={each} asChild onClick={() => onPick(each)}>
            <Button variant={each === day ? "default" : "ghost"} size="icon-sm" aria-pressed={each === day}>
              {each}
            </Button>
          </PopoverClose>
        ))}
      </PopoverContent>
    </Popover>
  );
}
