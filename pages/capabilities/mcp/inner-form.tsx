import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { type ComponentProps, type ReactNode, type Ref, useImperativeHandle } from "react";
import type { Draft } from "../../drafts/use-draft.ts";

/** What is typed in an inner form belongs to the outer one, whose button confirms it too. */
export interface OpenInnerForm {
  /** As the inner form's own button. Throws the sentence that says what is missing. */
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

/** For the button that gives a form up. */
export const withEnd = (draft: Pick<Draft<unknown>, "end">, onCancel: () => void) => () => {
  draft.end();
  onCancel();
};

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
