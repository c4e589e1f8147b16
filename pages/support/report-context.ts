// Collects the information for a report about the place from which it was opened.
import { type ReportContext, reportContextSchema } from "@velmora/shared/types/issue-report.ts";

export interface FailureFacts {
  error?: string;
  code?: string;
  model?: string;
  /** The id of the message that shows the failure. */
  errorUuid?: string;
  occurredAt?: number;
  requestContent?: string;
  requestId?: string;
}

/** Shortens long texts and leaves out values that the core would refuse, so that the report can always be opened. */
export function buildReportContext(
  failure: FailureFacts,
  place: { sessionId: string | null; page: string },
): ReportContext {
  const known: Record<keyof ReportContext, unknown> = {
    session_id: place.sessionId,
    request_id: failure.requestId,
    error_uuid: failure.errorUuid?.slice(0, 200),
    error: failure.error?.slice(0, 16_000),
    error_code: failure.code?.slice(0, 200),
    model: failure.model?.slice(0, 200),
    occurred_at: new Date(failure.occurredAt ?? Number.NaN).toJSON(),
    page: place.page.slice(0, 500),
    request_content: failure.requestContent?.slice(0, 60_000),
  };
  const accepted = Object.entries(known).filter(
    ([name, value]) => value && reportContextSchema.safeParse({ [name]: value }).success,
  );
  return Object.fromEntries(accepted);
}

const REPORT_TIME = new Intl.DateTimeFormat("zh-CN", {
  month: "numeric",
  day: "numeric",
  hour: "2-digit",
  minute: "2-digit",
});

/** For example "3/14 09:05". */
export function formatIssueReportTime(time: string | number): string {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? String(time) : REPORT_TIME.format(date);
}
