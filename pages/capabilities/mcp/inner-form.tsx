import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { type ComponentProps, type ReactNode, type Ref, useImperativeHandle } from "react";
import type { Draft } from "../../drafts/use-draft.ts";

/** Lets the submit button of the outer form also confirm the values of an open inner form. */
export interface OpenInnerForm {
  /** Does the same as the inner form's own button. Throws an error with a message if something is missing. */
  confirm(): void;
}

export function useOpenInnerForm(outer: Ref<OpenInnerForm> | undefined, isTyped: boolean, confirm: () => void): void {
  useImperativeHandle(outer, () => ({
    confirm() {
      try {
        if (isTyped) confirm();
      } catch (refusal) {
        throw new Error(`打开的 MCP 配置还没填好：${errorMessage(refusal)}`, { cause: refusal });
      }
    },
  }));
}

/** For the cancel button of a form: also discards the draft. */
export const withEnd = (draft: Pick<Draft<unknown>, "end">, onCancel: () => void) => () => {
  draft.end();
  onCancel();
};

/**
 * A small form that can be placed inside a larger one. It isn't a `<form>`, because Enter would submit the outer form.
 */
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
