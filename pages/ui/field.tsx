import { type ReactNode, useId } from "react";
import { Label } from "./label.tsx";

interface FieldProps {
  label: string;
  /** A hint about the control. */
  note?: ReactNode;
  /** Renders the control with the id for the label. Several controls with their own labels are shown in a row. */
  children: ReactNode | ((id: string) => ReactNode);
}

/** A form control with its label above it. */
export function Field({ label, note, children }: FieldProps) {
  const id = useId();
  const hasOneControl = typeof children === "function";
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <Label htmlFor={hasOneControl ? id : undefined}>{label}</Label>
      {hasOneControl ? (
        children(id)
      ) : (
        <div className="flex items-center gap-2 whitespace-nowrap text-sm">{children}</div>
      )}
      {note && <p className="text-ink-soft text-xs leading-5">{note}</p>}
    </div>
  );
}
