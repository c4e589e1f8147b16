// Components for the sections of the account dialog: a block with a title, and a form with one row.
import type { ComponentProps, FormEvent, ReactNode } from "react";
import { TextField } from "../../ui/text-field.tsx";
import { PATTERN_HINT } from "../../window/field-messages.ts";

export function AccountBlock({ title, action, children }: { title: string; action?: ReactNode; children: ReactNode }) {
  return (
    <section aria-label={title} className="flex flex-col gap-2.5 border-line border-t pt-4 first:border-0 first:pt-0">
      <header className="flex items-center justify-between">
        <h3 className="font-semibold">{title}</h3>
        {action}
      </header>
      {children}
    </section>
  );
}

interface RowFormProps {
  /** Called with a function that returns the text of a field by its name. */
  onSubmit: (text: (name: string) => string, form: HTMLFormElement) => unknown;
  children: ReactNode;
}

export function RowForm({ onSubmit, children }: RowFormProps) {
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    const values = new FormData(event.currentTarget);
    onSubmit((name) => String(values.get(name) ?? ""), event.currentTarget);
  };
  return (
    <form className="flex items-center gap-2" onSubmit={submit}>
      {children}
    </form>
  );
}

interface RequiredFieldProps extends ComponentProps<"input"> {
  label: string;
  /** The error message if the text doesn't match `pattern`. */
  patternHint?: string;
}

export function RequiredField({ label, patternHint, ...props }: RequiredFieldProps) {
  return (
    <TextField
      required
      aria-label={label}
      className="min-w-0 flex-1 aria-invalid:border-danger"
      {...{ [PATTERN_HINT]: patternHint }}
      {...props}
    />
  );
}
