import { classNames } from "./class-names.ts";

interface SwitchProps {
  label: string;
  on: boolean;
  onChange: (on: boolean) => void;
  disabled?: boolean;
  className?: string;
}

export function Switch({ label, on, onChange, disabled, className }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-label={label}
      aria-checked={on}
      disabled={disabled}
      onClick={() => onChange(!on)}
      className={classNames(
        "no-drag h-5 w-9 shrink-0 rounded-full p-0.5 transition-colors disabled:opacity-50",
        on ? "bg-accent" : "bg-ink-soft/40",
        className,
      )}
    >
      <i className={classNames("block size-4 rounded-full bg-raised transition-transform", on && "translate-x-4")} />
    </button>
  );
}
