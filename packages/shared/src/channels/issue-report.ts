// Reports of failures to the maintainers. Requests with too many or too few arguments are refused.
import type { IssueReport, IssueReportList, ReportContext, ReportDraft } from "../types/issue-report.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const ISSUE_REPORT_REQUESTS = {
  /** Creates a draft with everything that the program knows about the failure. */
  prepareIssueReport: request("issue-report:prepare").as<(context: ReportContext) => ReportDraft>(1),
  submitIssueReport: request("issue-report:submit").as<(draft: ReportDraft) => IssueReport>(1),
  /** Returns the user's reports, beginning at this offset. */
  issueReports: request("issue-report:mine").as<(offset: number) => IssueReportList>(1),
  issueReportDetail: request("issue-report:detail").as<(id: string) => IssueReport>(1),
  issueReportDraft: request("issue-report:draft").as<() => ReportDraft | null>(0),
  /** Saves the draft. Null deletes the saved one. */
  saveIssueReportDraft: request("issue-report:save-draft").as<(draft: ReportDraft | null) => Nothing>(1),
  /** Returns false if the user has cancelled. */
  exportIssueReport: request("issue-report:export").as<(draft: ReportDraft) => boolean>(1),
};

export type IssueReportRequests = ByChannel<typeof ISSUE_REPORT_REQUESTS>;
