import { type ReactNode, useId } from "react";
import { Label } from "./label.tsx";

interface FieldProps {
  label: string;
  /** A hint about the control. */
  note?: ReactNode;
  /** Draws the control, with the id that the label points at. Controls that name themselves stand in a row. */
  children: ReactNode | ((id: string) => ReactNode);
}

/** A control of a form below its name. */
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
