import type { ComponentProps, ReactNode } from "react";

/** A small form that may stand inside a larger one. So it is no form element, and its Enter doesn't send the outer one. */
export function InnerForm(props: ComponentProps<"fieldset">) {
  return (
    <fieldset
      className="flex min-w-0 flex-col gap-3 rounded-lg border border-line bg-page p-4"
      onKeyDown={(event) => {
        if (event.key === "Enter" && event.target instanceof HTMLInputElement) event.preventDefault();
      }}
      {...props}
    />
  );
}

export function InnerFormButtons({ children }: { children: ReactNode }) {
  return <div className="flex flex-wrap justify-end gap-2">{children}</div>;
}
