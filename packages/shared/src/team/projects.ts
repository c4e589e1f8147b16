// Projects with their members, and a person's own tasks.
import * as z from "zod";
import {
  dateTimeSchema,
  email,
  jsonObject,
  list,
  positive,
  principalKind,
  reason,
  text,
  uuidSchema,
} from "./fields.ts";
import { velmoraMvpAvatarSchema } from "./identity.ts";
import { issueDescription, issuePriority, issueStatus, issueTitle } from "./issue.ts";

const projectStatus = z.enum(["DRAFT", "PENDING_APPROVAL", "ACTIVE", "PAUSED", "COMPLETED", "ARCHIVED"]);
const projectName = text(1, 200);

export const velmoraMvpProjectSchema = z.strictObject({
  id: uuidSchema,
  company_id: uuidSchema,
  lead_team_id: uuidSchema,
  name: projectName,
  status: projectStatus,
  target: jsonObject,
  version: positive,
});

export const velmoraMvpProjectListSchema = list(velmoraMvpProjectSchema, 200);

export const velmoraMvpProjectMemberSchema = z.strictObject({
  project_membership_id: uuidSchema,
  company_membership_id: uuidSchema,
  principal_id: uuidSchema,
  principal_kind: principalKind,
  display_name: text(1, 200),
  avatar: velmoraMvpAvatarSchema.nullable(),
  normalized_email: email.nullable(),
  effective_state: z.literal("ACTIVE"),
  joined_at: dateTimeSchema,
  roles: list(z.enum(["PROJECT_OWNER", "PROJECT_SECRETARY"]), 2),
});

export const velmoraMvpProjectMemberListSchema = list(velmoraMvpProjectMemberSchema, 200);

export const velmoraMvpProjectMemberRemovalSchema = z.strictObject({
  project_membership_id: uuidSchema,
  removed: z.literal(true),
});

export const velmoraMvpProjectMemberAddInputSchema = z.strictObject({
  project_id: uuidSchema,
  company_membership_id: uuidSchema,
  reason,
});

export const velmoraMvpProjectMemberRemoveInputSchema = z.strictObject({
  project_id: uuidSchema,
  project_membership_id: uuidSchema,
  reason,
});

export const velmoraMvpProjectCreateInputSchema = z.strictObject({
  lead_team_id: uuidSchema,
  name: projectName,
  target: jsonObject,
  owner_membership_id: uuidSchema,
  secretary_membership_id: uuidSchema.optional(),
  member_membership_ids: list(uuidSchema, 200).optional(),
  reason,
});

export const velmoraMvpProjectUpdateInputSchema = z.strictObject({
  project_id: uuidSchema,
  expected_version: positive,
  name: projectName,
  target: jsonObject,
  reason,
});

export const velmoraMvpProjectDeleteInputSchema = z.strictObject({
  project_id: uuidSchema,
  expected_name: projectName,
  reason,
});

export const velmoraMvpProjectTransitionInputSchema = z.strictObject({
  project_id: uuidSchema,
  expected_version: positive,
  reason,
});

export const velmoraMvpProjectStatusTransitionInputSchema = velmoraMvpProjectTransitionInputSchema.extend({
  target_status: projectStatus,
});

export const velmoraMvpProjectRolesUpdateResultSchema = z.strictObject({
  project_id: uuidSchema,
  owner_project_membership_id: uuidSchema,
  secretary_project_membership_id: uuidSchema,
});

export const velmoraMvpProjectRolesUpdateInputSchema = velmoraMvpProjectRolesUpdateResultSchema.extend({ reason });

// --- Personal issues -------------------------------------------------------------------------------------------------

export const personalIssueStatusSchema = issueStatus.exclude(["IN_REVIEW"]);

export const velmoraMvpPersonalIssueSchema = z.strictObject({
  id: uuidSchema,
  scope: z.literal("PERSONAL"),
  owner_principal_id: uuidSchema,
  parent_project_id: uuidSchema.nullable(),
  parent_project_issue_id: uuidSchema.nullable(),
  title: issueTitle,
  description: issueDescription,
  status: personalIssueStatusSchema,
  priority: issuePriority,
  version: positive,
});

export const velmoraMvpPersonalIssueListSchema = list(velmoraMvpPersonalIssueSchema, 500);

export const velmoraMvpPersonalIssueCreateInputSchema = z.strictObject({
  title: issueTitle,
  description: issueDescription.optional(),
  priority: issuePriority.optional(),
  parent_project_id: uuidSchema.nullish(),
  parent_project_issue_id: uuidSchema.nullish(),
  reason,
});

export const velmoraMvpPersonalIssueUpdateInputSchema = z.strictObject({
  issue_id: uuidSchema,
  expected_version: positive,
  title: issueTitle,
  description: issueDescription,
  priority: issuePriority,
  reason,
});

export const velmoraMvpPersonalIssueTransitionInputSchema = z.strictObject({
  issue_id: uuidSchema,
  expected_version: positive,
  target_status: personalIssueStatusSchema,
  reason,
});
