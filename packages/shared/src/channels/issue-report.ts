// Reports of failures to the maintainers. The number of arguments is checked exactly.
import type { IssueReport, IssueReportList, ReportContext, ReportDraft } from "../types/issue-report.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const ISSUE_REPORT_REQUESTS = {
  /** Begins a report with what the program knows about the failure. */
  prepareIssueReport: request("issue-report:prepare").as<(context: ReportContext) => ReportDraft>(1),
  submitIssueReport: request("issue-report:submit").as<(draft: ReportDraft) => IssueReport>(1),
  /** The user's reports from this offset on. */
  issueReports: request("issue-report:mine").as<(offset: number) => IssueReportList>(1),
  issueReportDetail: request("issue-report:detail").as<(id: string) => IssueReport>(1),
  issueReportDraft: request("issue-report:draft").as<() => ReportDraft | null>(0),
  /** Null discards the saved draft. */
  saveIssueReportDraft: request("issue-report:save-draft").as<(draft: ReportDraft | null) => Nothing>(1),
  /** False when the user cancelled the dialog. */
  exportIssueReport: request("issue-report:export").as<(draft: ReportDraft) => boolean>(1),
};

export type IssueReportRequests = ByChannel<typeof ISSUE_REPORT_REQUESTS>;
