// Controls that these pages put together from the primitives again and again.
import { ChevronRight } from "lucide-react";
import { type ComponentProps, type ReactNode, useId } from "react";
import { classNames } from "../../ui/class-names.ts";
import { ConfirmDialog, type ConfirmDialogProps } from "../../ui/confirm-dialog.tsx";
import { Label } from "../../ui/label.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../ui/select.tsx";
import { TextArea } from "../../ui/text-field.tsx";
import { useBusy } from "./use-busy.ts";

export function Field({ label, children }: { label: string; children: (id: string) => ReactNode }) {
  const id = useId();
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      {children(id)}
    </div>
  );
}

export function CodeArea({ className, ...props }: ComponentProps<"textarea">) {
  return <TextArea spellCheck={false} className={classNames("font-mono text-xs leading-5", className)} {...props} />;
}

interface ChoiceProps<Value extends string> extends Omit<ComponentProps<"button">, "value" | "onChange"> {
  value: Value;
  onChange: (value: Value) => void;
  options?: readonly { value: Value; label: string }[];
  placeholder?: string;
  /** Items in groups, in place of `options`. */
  children?: ReactNode;
}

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
            <SelectItem key={option.value} value={option.value}>
              {option.label}
            </SelectItem>
          ))}
      </SelectContent>
    </Select>
  );
}

interface CheckRowProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  className?: string;
  children: ReactNode;
}

export function CheckRow({ checked, onChange, disabled, className, children }: CheckRowProps) {
  return (
    <label className={classNames("flex min-w-0 items-center gap-2 has-disabled:opacity-50", className)}>
      <input
        type="checkbox"
        className="size-4 shrink-0"
        checked={checked}
        disabled={disabled}
        onChange={({ target }) => onChange(target.checked)}
      />
      <span className="wrap-anywhere min-w-0">{children}</span>
    </label>
  );
}

export function Disclosure({ title, children, ...props }: ComponentProps<"details">) {
  return (
    <details className="group/disclosure" {...props}>
      <summary className="flex w-fit list-none items-center gap-1 rounded text-ink-soft hover:text-ink">
        <ChevronRight aria-hidden className="size-4 transition-transform group-open/disclosure:rotate-90" />
        {title}
      </summary>
      <div className="mt-2 flex flex-col gap-2">{children}</div>
    </details>
  );
}

export function Chip({ active, className, ...props }: ComponentProps<"button"> & { active: boolean }) {
  return (
    <button
      type="button"
      className={classNames(
        "flex h-7 shrink-0 items-center gap-1.5 rounded-md px-2.5 text-xs transition-colors",
        active ? "bg-accent/10 font-medium text-accent" : "text-ink-soft hover:bg-hover hover:text-ink",
        className,
      )}
      {...props}
    />
  );
}

interface QuestionProps extends Omit<ConfirmDialogProps, "open" | "onOpenChange" | "loading"> {
  onConfirm: () => Promise<unknown>;
  onCancel: () => void;
}

/** A confirmation that is open as long as it is drawn, and busy as long as its deed takes. */
export function Question({ onConfirm, onCancel, ...props }: QuestionProps) {
  const [busy, run] = useBusy();
  return <ConfirmDialog open loading={busy} onOpenChange={onCancel} onConfirm={() => run(onConfirm)} {...props} />;
}
