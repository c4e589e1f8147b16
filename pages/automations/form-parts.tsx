// What the column of a task's settings is made of.
import type { ReactNode } from "react";
import { Label } from "../ui/label.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../ui/select.tsx";
import { Switch } from "../ui/switch.tsx";

/** Its controls stand in one row, and name themselves. */
export function Field({ label, note, children }: { label: string; note?: string | false; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <Label>{label}</Label>
      <div className="flex items-center gap-2 whitespace-nowrap text-sm">{children}</div>
      {note && <p className="text-ink-soft text-xs leading-5">{note}</p>}
    </div>
  );
}

interface SwitchFieldProps {
  label: string;
  note: string;
  on: boolean;
  disabled?: boolean;
  onChange(on: boolean): void;
}

export function SwitchField({ note, ...control }: SwitchFieldProps) {
  return (
    <div className="flex items-center justify-between gap-3">
      <div className="min-w-0">
        <Label>{control.label}</Label>
        <p className="text-ink-soft text-xs leading-5">{note}</p>
      </div>
      <Switch {...control} />
    </div>
  );
}

interface ChoiceProps<Value extends string> {
  label: string;
  value: Value;
  placeholder?: string;
  options: readonly (readonly [value: Value, name: ReactNode, disabled?: boolean])[];
  onChange(value: Value): void;
}

export function Choice<Value extends string>({ label, value, placeholder, options, onChange }: ChoiceProps<Value>) {
  return (
    <Select value={value} onValueChange={onChange}>
      <SelectTrigger aria-label={label}>
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {options.map(([option, name, disabled]) => (
          <SelectItem key={option} value={option} disabled={disabled}>
            {name}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}
