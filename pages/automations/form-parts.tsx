import { Label } from "../ui/label.tsx";
import { Switch } from "../ui/switch.tsx";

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
