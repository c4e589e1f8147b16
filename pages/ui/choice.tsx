import type { ComponentProps, ReactNode } from "react";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "./select.tsx";

interface ChoiceProps<Value extends string> extends Omit<ComponentProps<"button">, "value" | "onChange"> {
  value: Value;
  onChange: (value: Value) => void;
  options?: readonly { value: Value; label: ReactNode; disabled?: boolean }[];
  placeholder?: string;
  /** Groups of items, instead of `options`. */
  children?: ReactNode;
}

/** A select box. */
export function Choice<Value extends string>({
  value,
  onChange,
  options,
  placeholder,
  disabled,
  children,
  ...trigger
}: ChoiceProps<Value>) {
  return (
    // Inside a form, Radix reports an empty value while its list is being rendered.
    <Select value={value} onValueChange={(next) => next && onChange(next as Value)} disabled={disabled}>
      <SelectTrigger {...trigger}>
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {children ??
          options?.map((option) => (
            <SelectItem key={option.value} value={option.value} disabled={option.disabled}>
              {option.label}
            </SelectItem>
          ))}
      </SelectContent>
    </Select>
  );
}
