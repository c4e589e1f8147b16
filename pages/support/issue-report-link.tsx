// The links to the issue report: next to an error, in the sidebar, and in the top bar.
import { useAtomValue, useStore } from "jotai";
import { Bug } from "lucide-react";
import type { ReactNode } from "react";
import { issueReportRequestAtom, personalShellMountedAtom } from "../state/navigation.ts";
import { activeSessionIdAtom } from "../state/tabs.ts";
import { buttonStyles } from "../ui/button.tsx";
import { classNames } from "../ui/class-names.ts";
import type { FailureFacts } from "./report-context.ts";

interface IssueReportLinkProps extends FailureFacts {
  /** Replaces the default classes of the link. */
  className?: string;
  title?: string;
  children?: ReactNode;
}

const LINK = "shrink-0 rounded text-ink-soft underline underline-offset-4 hover:text-ink";

/** Only shown if the frame is mounted, because the frame contains the dialog. */
export function IssueReportLink({ className = LINK, title, children = "记录问题", ...failure }: IssueReportLinkProps) {
  const store = useStore();
  if (!useAtomValue(personalShellMountedAtom)) return null;
  const open = async () => {
    const place = { sessionId: store.get(activeSessionIdAtom), page: currentPage() };
    const { buildReportContext } = await import("./report-context.ts");
    store.set(issueReportRequestAtom, buildReportContext(failure, place));
  };
  return (
    <button type="button" className={className} title={title} onClick={open}>
      {children}
    </button>
  );
}

/** If `compact`, only the icon is shown. */
export function IssueReportEntry({ compact = false }: { compact?: boolean }) {
  const look = compact
    ? classNames(buttonStyles({ variant: "ghost", size: "icon-sm" }), "ml-auto")
    : classNames(buttonStyles({ variant: "ghost" }), "h-8 justify-start gap-2.5 px-2 font-normal text-ink");
  return (
    <IssueReportLink className={look} title={compact ? "问题反馈" : undefined}>
      <Bug className="text-ink-soft" />
      <span className={classNames("issue-report-label", compact && "sr-only")}>问题反馈</span>
    </IssueReportLink>
  );
}

function currentPage(): string {
  const read = (name: string, condition = "") => document.querySelector(`[${name}${condition}]`)?.getAttribute(name);
  return read("data-personal-view") ?? read("data-guide", '^="view-"') ?? "当前页面";
}
