import type { ComponentProps, ReactNode } from "react";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "./select.tsx";

interface ChoiceProps<Value extends string> extends Omit<ComponentProps<"button">, "value" | "onChange"> {
  value: Value;
  onChange: (value: Value) => void;
  options?: readonly { value: Value; label: ReactNode; disabled?: boolean }[];
  placeholder?: string;
  /** Items in groups, in place of `options`. */
  children?: ReactNode;
}

/** One of several values, from a list that opens. */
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
    // Inside a form the kit reports an empty value while its list is still being built.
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
