// The reports that the person has sent, with their status.
import { type IssueReport, REPORT_STATUS_LABELS, type ReportStatus } from "@velmora/shared/types/issue-report.ts";
import { Bug } from "lucide-react";
import { Button } from "../ui/button.tsx";
import { classNames } from "../ui/class-names.ts";
import { EmptyState } from "../ui/empty-state.tsx";
import { formatIssueReportTime } from "./report-context.ts";
import type { ReportTexts } from "./report-texts.ts";
import type { IssueReportModel } from "./use-issue-report.ts";

const PAGE_SIZE = 30;

const STATUS_COLORS: Record<ReportStatus, string> = {
  pending: "text-waiting",
  processing: "text-running",
  resolved: "text-done",
  closed: "text-ink-soft",
};

export function ReportHistory({ report }: { report: IssueReportModel }) {
  const { list, detail, busy, error, texts, loadList, openDetail } = report;
  const { total, rows, offset } = list;
  return (
    <fieldset disabled={busy} className="flex min-w-0 flex-col gap-2">
      <header className="flex items-center justify-between">
        <h3 className="font-semibold">{total ? `${total} 条反馈` : "反馈记录"}</h3>
        <Button variant="ghost" size="sm" onClick={() => loadList(offset)}>
          刷新
        </Button>
      </header>
      {rows.length === 0 && !busy && !error && (
        <EmptyState icon={<Bug />} title="还没有提交过反馈" hint="提交后会保存在这里。" />
      )}
      {rows.map(({ id, description, created_at, app_version, status }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === detail?.id}
          onClick={() => openDetail(id)}
          className="flex items-center gap-4 rounded-lg border border-line px-3 py-2 text-left transition-colors hover:bg-hover/60 aria-pressed:border-accent"
        >
          <span className="min-w-0 flex-1">
            <span className="block truncate">{description.slice(0, 100)}</span>
            <small className="text-ink-soft text-xs">
              {formatIssueReportTime(created_at)} · {app_version}
            </small>
          </span>
          <Status status={status} texts={texts} />
        </button>
      ))}
      {total > PAGE_SIZE && (
        <nav className="flex items-center justify-center gap-3 text-ink-soft text-xs">
          <Button
            variant="ghost"
            size="sm"
            disabled={offset === 0}
            onClick={() => loadList(Math.max(0, offset - PAGE_SIZE))}
          >
            上一页
          </Button>
          {Math.floor(offset / PAGE_SIZE) + 1} / {Math.ceil(total / PAGE_SIZE)}
          <Button
            variant="ghost"
            size="sm"
            disabled={offset + PAGE_SIZE >= total}
            onClick={() => loadList(offset + PAGE_SIZE)}
          >
            下一页
          </Button>
        </nav>
      )}
      {detail && <ReportDetail key={detail.id} report={detail} texts={texts} />}
    </fieldset>
  );
}

function ReportDetail({ report, texts }: { report: IssueReport; texts?: ReportTexts }) {
  const { id, status, description, reply, fixed_version } = report;
  return (
    <section
      ref={bringIntoView}
      aria-label="反馈处理结果"
      className="wrap-anywhere mt-2 flex select-text flex-col gap-2 whitespace-pre-line rounded-lg bg-side p-4"
    >
      <header className="flex items-center justify-between">
        <h4 className="font-semibold">反馈状态</h4>
        <Status status={status} texts={texts} />
      </header>
      <p className="text-ink-soft">{description}</p>
      <p className="border-accent border-l-2 pl-3">{reply || "还没有回复。"}</p>
      {fixed_version && <p>修复版本 {fixed_version}</p>}
      <p className="text-ink-soft text-xs">问题编号：{id}</p>
    </section>
  );
}

/** The details are below the list, which may have thirty rows. */
function bringIntoView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: "nearest" });
}

function Status({ status, texts }: { status: ReportStatus; texts?: ReportTexts }) {
  const label = (status === "pending" && texts?.pending) || REPORT_STATUS_LABELS[status];
  return <span className={classNames("shrink-0 text-xs", STATUS_COLORS[status])}>{label}</span>;
}
