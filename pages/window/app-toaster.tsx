import { useAtomValue } from "jotai";
import { Toaster, type ToasterProps } from "sonner";
import { resolvedThemeAtom } from "../state/theme/theme.ts";
import { OverDialogs } from "../ui/over-dialogs.tsx";
import { useNoticeLift } from "./notice-place.ts";
import { useNoticeRelease } from "./notice-release.ts";

/** Shows the notices of the window. */
export function AppToaster(props: ToasterProps) {
  const lift = useNoticeLift();
  useNoticeRelease();
  return (
    // Notices are shown above dialogs, because they may contain a question about a form there.
    <OverDialogs>
      <Toaster
        theme={useAtomValue(resolvedThemeAtom)}
        offset={58}
        // Above dialogs, and below the list of models, which opens in the same corner.
        style={{ fontFamily: "inherit", zIndex: 300, translate: `0 ${-lift}px` }}
        toastOptions={{
          unstyled: true,
          classNames: {
            toast:
              "no-drag pointer-events-auto right-0 flex w-90 max-w-(--browser-toast-width) items-start gap-2.5 rounded-lg border border-line bg-raised p-3.5 text-ink text-sm shadow-menu",
            content: "min-w-0 flex-1",
            title: "break-words font-medium leading-5",
            description:
              "mt-0.5 max-h-48 select-text overflow-y-auto whitespace-pre-wrap break-words text-ink-soft text-xs",
            icon: "mt-0.5 shrink-0 [&_svg]:size-4",
            success: "[&_[data-icon]]:text-done",
            error: "[&_[data-icon]]:text-danger",
            warning: "[&_[data-icon]]:text-waiting",
            info: "[&_[data-icon]]:text-running",
            actionButton: "h-7 shrink-0 rounded-md bg-accent px-2.5 font-medium text-on-accent text-xs",
            cancelButton: "h-7 shrink-0 rounded-md bg-hover px-2.5 text-xs",
          },
        }}
        {...props}
      />
    </OverDialogs>
  );
}
