// Reports of failures to the maintainers. The number of arguments is checked exactly.
import type { IssueReport, IssueReportList, ReportContext, ReportDraft } from "../types/issue-report.ts";
import type { Nothing } from "./nothing.ts";

export const ISSUE_REPORT_IPC = {
  PREPARE: "issue-report:prepare",
  SUBMIT: "issue-report:submit",
  MINE: "issue-report:mine",
  DETAIL: "issue-report:detail",
  DRAFT: "issue-report:draft",
  SAVE_DRAFT: "issue-report:save-draft",
  EXPORT: "issue-report:export",
} as const;

export interface IssueReportRequests {
  "issue-report:prepare": { args: [context: ReportContext]; reply: ReportDraft };
  "issue-report:submit": { args: [draft: ReportDraft]; reply: IssueReport };
  /** The offset of the first report wanted. */
  "issue-report:mine": { args: [offset: number]; reply: IssueReportList };
  "issue-report:detail": { args: [id: string]; reply: IssueReport };
  "issue-report:draft": { args: []; reply: ReportDraft | null };
  /** Null discards the saved draft. */
  "issue-report:save-draft": { args: [draft: ReportDraft | null]; reply: Nothing };
  /** False when the user cancelled the dialog. */
  "issue-report:export": { args: [draft: ReportDraft]; reply: boolean };
}
