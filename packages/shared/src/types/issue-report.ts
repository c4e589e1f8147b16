// Reports of failures: what is known when the user begins one, the draft, and the report that the service stores.
import * as z from "zod";
import { dateTimeSchema } from "../utils/schema.ts";

const diagnostics = z.record(z.string(), z.unknown());
const requestContent = z.string().max(60_000);
const model = z.string().max(200);

export const reportContextSchema = z.strictObject({
  session_id: z.uuid().optional(),
  /** The id of the failed request to the model. */
  request_id: z.uuid().optional(),
  /** The uuid of the failed message in the transcript. */
  error_uuid: z.string().max(200).optional(),
  error: z.string().max(16_000).optional(),
  error_code: z.string().max(200).optional(),
  model: model.optional(),
  occurred_at: dateTimeSchema.optional(),
  /** The page on which the user has begun the report. */
  page: z.string().max(500).optional(),
  request_content: requestContent.optional(),
});

export type ReportContext = z.infer<typeof reportContextSchema>;

/** The length of 2 MiB in base64. */
const MAX_IMAGE_TEXT = 2_796_204;

export const reportImageSchema = z.strictObject({
  name: z.string().min(1).max(180),
  media_type: z.enum(["image/png", "image/jpeg", "image/webp"]),
  data: z.base64().max(MAX_IMAGE_TEXT),
});

export type ReportImage = z.infer<typeof reportImageSchema>;

export const reportDraftSchema = z.strictObject({
  id: z.uuid(),
  description: z.string().max(5000),
  /** Collected when the draft is created, and freed from secrets. */
  diagnostics,
  request_content: requestContent.nullable(),
  request_id: z.uuid().nullable(),
  app_version: z.string().min(1).max(100),
  model: model.nullable(),
  occurred_at: dateTimeSchema.nullable(),
  attachments: z.array(reportImageSchema).max(2),
});

export type ReportDraft = z.infer<typeof reportDraftSchema>;

/** The states of a report in the order in which it goes through them, with their labels. */
export const REPORT_STATUS_LABELS = {
  pending: "已保存，未发送",
  processing: "处理中",
  resolved: "已解决",
  closed: "已关闭",
} as const;

export type ReportStatus = keyof typeof REPORT_STATUS_LABELS;

export const issueReportSchema = z.object({
  id: z.uuid(),
  description: z.string(),
  status: z.enum(Object.keys(REPORT_STATUS_LABELS) as ReportStatus[]),
  app_version: z.string(),
  model: z.string().nullable(),
  created_at: z.string(),
  occurred_at: z.string().nullable(),
  /** Empty until there is an answer, or a version in which the problem is solved. */
  reply: z.string(),
  fixed_version: z.string(),
  diagnostics: diagnostics.optional(),
  request_content: requestContent.nullish(),
  attachments: z.array(reportImageSchema).optional(),
  request_id: z.string().nullable(),
});

export type IssueReport = z.infer<typeof issueReportSchema>;

/** One page of the user's reports. */
export const issueReportListSchema = z.object({ total: z.number(), rows: z.array(issueReportSchema) });

export type IssueReportList = z.infer<typeof issueReportListSchema>;
