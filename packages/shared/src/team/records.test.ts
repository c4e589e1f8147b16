// Every record is given a sample, and only what the tables below name may come back changed.
import { expect, test } from "vitest";
import * as z from "zod";
import * as activity from "./agent-activity.ts";
import * as runs from "./agent-runs.ts";
import * as usage from "./agent-usage.ts";
import * as chat from "./chat.ts";
import * as agents from "./cloud-agents.ts";
import * as files from "./cloud-files.ts";
import * as identity from "./identity.ts";
import * as link from "./invitation-link.ts";
import * as issue from "./issue.ts";
import * as kestrun from "./kestrun.ts";
import * as models from "./model-cloud.ts";
import * as organization from "./organization.ts";
import * as work from "./project-work.ts";
import * as workflow from "./project-workflow.ts";
import * as projects from "./projects.ts";
import * as sync from "./workspace-sync.ts";

type Fields = Record<string, unknown>;

const ID = "3f0c2b1e-5a4d-4c8e-9b7a-1d2e3f4a5b6c";
const RECORDS = [activity, runs, usage, chat, agents, files, identity, link, issue, kestrun, models, organization]
  .concat([work, workflow, projects, sync] as never[])
  .flatMap((module) => Object.entries(module))
  .flatMap(([name, rule]) => (rule instanceof z.ZodUnion ? rule.options : [rule]).map((form) => [name, form] as const))
  .flatMap(([name, rule]) =>
    rule instanceof z.ZodObject ? [{ name: name.replace(/^velmora(Mvp)?|Schema$/g, ""), rule }] : [],
  );

/** A field gets the first one that it takes, so a text has blanks around it wherever it may. */
const VALUES = [
  ` ${"a".repeat(30)} `,
  " 13800000000 ",
  " a@example.com ",
  "a@example.com",
  "https://a.example/",
  ID,
  "2025-03-01T08:30Z",
  "a".repeat(40),
  "a".repeat(64),
  "123456",
  "password1",
  "run.done",
  "#3A7BFF",
  0,
  1,
  300,
  true,
  {},
  new Uint8Array(1),
];

/** Without the fields that have a default. */
function sampleOf(rule: z.core.$ZodType): unknown {
  if (rule === agents.velmoraMvpAgentConfigurationSchema) return { ...fieldsOf(rule as z.ZodObject), model_ref: null };
  if (rule === identity.velmoraMvpTemporaryPasswordInputSchema) {
    return { current_password: " old password ", new_password: " new password " };
  }
  if (rule instanceof z.ZodObject) return fieldsOf(rule);
  if (rule instanceof z.ZodArray) return [sampleOf(rule.element)];
  if (rule instanceof z.ZodUnion) return sampleOf(rule.options[0]!);
  if (rule instanceof z.ZodOptional || rule instanceof z.ZodNullable) return sampleOf(rule.unwrap());
  if (rule instanceof z.ZodEnum || rule instanceof z.ZodLiteral || rule instanceof z.ZodNull)
    return [...rule._zod.values][0];
  return VALUES.find((value) => z.safeParse(rule, value).success);
}

function fieldsOf({ shape }: z.ZodObject): Fields {
  const given = Object.entries(shape).filter(([, rule]) => !(rule instanceof z.ZodDefault));
  return Object.fromEntries(given.map(([field, rule]) => [field, sampleOf(rule)]));
}

const ISSUE_DEFAULTS = {
  engineering_role: "DEVELOPMENT",
  reviewer_project_membership_id: null,
  reviewer_principal_id: null,
  watched_by_me: false,
  rejected: false,
};
const AGENT_DEFAULTS = { official_payer: "company", capability_artifact_ids: [] };

const DEFAULTS: Record<string, Fields> = {
  Issue: ISSUE_DEFAULTS,
  IssueReviewResponse: ISSUE_DEFAULTS,
  IssueCreateInput: { engineering_role: "DEVELOPMENT" },
  SearchInput: { limit: 30 },
  ListChatMessagesInput: { limit: 100 },
  AgentCapabilityCatalogQuery: { kind: null, query: "", limit: 50, offset: 0 },
  AgentModelOptions: { allowed_base_url_hosts: [] },
  CloudAgent: { provider_validation: { status: "UNKNOWN", error_code: null, validated_at: null }, capabilities: [] },
  CreateCloudAgentInput: { description: "", ...AGENT_DEFAULTS },
  ConfigureCloudAgentInput: AGENT_DEFAULTS,
  ListAgentActivitiesInput: { after_sequence: 0, limit: 100 },
  ListAgentWorkActivitiesInput: { after_sequence: 0, limit: 100 },
  ListDirectoryInput: { include_deleted: false },
  kestrunTokenResponse: { token_type: "bearer", refresh_token: null },
  modelCloudModel: {
    reasoning: true,
    reasoning_levels: [],
    reasoning_mode: "effort",
    input_modalities: ["text"],
    supports_developer_role: false,
  },
  modelCloudWallet: { scope: "wallet", grants: [] },
  modelCloudWorkContext: { label: "本机 Agent 会话" },
  modelCloudWorkBill: { resume_allowed: false, resume_blocked_reason: null },
  modelCloudOverview: { keys: [], work_items: [], teams: [] },
  modelCloudCreateRemote: { description: "" },
};

const TRIMMED: Record<string, string[]> = {
  UpdateProfileInput: ["display_name"],
  CreateTeamWithLeaderInput: ["name", "leader_name"],
  UpdateTeamInput: ["name", "reason"],
  DeactivateTeamInput: ["reason"],
  ActivateTeamInput: ["reason"],
  MemberActionInput: ["reason"],
  MoveMemberInput: ["reason"],
  HandoffTeamLeaderInput: ["reason"],
  IssueSubmitInput: ["completion_notes"],
  IssueReviewInput: ["comment"],
  SearchInput: ["query"],
  CreateCloudAgentInput: ["display_name"],
  UpdateCloudAgentInput: ["display_name"],
  CreateAgentConversationInput: ["title"],
  SendAgentConversationMessageInput: ["body"],
  StartProjectAgentRunInput: ["instruction"],
  AddProjectAgentRunMessageInput: ["content"],
  PublishProjectAgentRunOutputInput: ["reason"],
  RegisterLocalDirectoryInput: ["name"],
  kestrunLoginInput: ["username"],
  kestrunInviteLogin: ["username"],
  kestrunInviteRegistration: ["username", "display_name", "email", "phone"],
  kestrunTaskAttachmentUploadInput: ["filename", "content_type"],
  kestrunTaskAttachmentDownloadInput: ["filename"],
  kestrunTaskAttachment: ["filename"],
  modelCloudCreateRemote: ["display_name"],
  modelCloudMemberLimit: ["note"],
  enterpriseSeatAssignment: ["note"],
};

const OPEN = [
  "AgentModelOptions",
  "AgentActivityPayload",
  "CloudAgentActivityPayload",
  "CloudAgentWorkActivityPayload",
  "kestrunInviteDetail",
  "dependency",
  "projectWorkflow",
  "modelIOStatus",
  "enterpriseSeatOverview",
  "enterpriseSeatCompany",
  ...["Model", "Wallet", "Requests", "Keys", "Quota", "Work", "WorkBill", "Overview", "Member", "Company"].map(
    (name) => `modelCloud${name}`,
  ),
];

test("each record fills in its defaults, trims the right texts, and refuses or drops an unknown field", () => {
  const names = RECORDS.map(({ name }) => name);
  expect(names).toEqual(expect.arrayContaining([...Object.keys({ ...DEFAULTS, ...TRIMMED }), ...OPEN]));
  // Records inside of other records are tested separately.
  const flat = (fields: Fields, sample: Fields) =>
    Object.entries(fields).filter(([field]) => typeof sample[field] !== "object");
  for (const { name, rule } of RECORDS) {
    const sample = sampleOf(rule) as Fields;
    const trimmed = (TRIMMED[name] ?? []).map((field) => [field, String(sample[field]).trim()]);
    const expected = { ...sample, ...DEFAULTS[name], ...Object.fromEntries(trimmed) };
    const { data = {}, error } = rule.safeParse(sample);
    expect.soft(error?.issues, name).toBeUndefined();
    expect.soft(Object.fromEntries(flat(data, sample)), name).toEqual(Object.fromEntries(flat(expected, sample)));
    expect.soft(rule.safeParse({ ...sample, unknown: 1 }).data, name).toEqual(OPEN.includes(name) ? data : undefined);
  }
});

const BINDING = "configured Agent requires a complete explicit model protocol binding";
const BOUND = { protocol: "openai", base_url: "u", credential_ref: "r", model: "m" };

// The outcome is the path of the one problem, with its message where that is fixed.
test.each<[z.ZodType, Fields, string | undefined]>([
  [organization.velmoraMvpCreateTeamWithLeaderInputSchema, { temporary_password: "😀".repeat(512) }, undefined],
  [
    organization.velmoraMvpCreateTeamWithLeaderInputSchema,
    { temporary_password: `${"😀".repeat(512)}a` },
    "temporary_password",
  ],
  [identity.velmoraMvpLoginInputSchema, { password: "😀".repeat(6), remember_session: undefined }, undefined],
  [identity.velmoraMvpDesktopLoginInputSchema, { remember_session: undefined }, "remember_session"],
  [work.velmoraMvpIssueCreateInputSchema, { description: undefined, priority: undefined }, undefined],
  [work.velmoraMvpIssueUpdateInputSchema, { description: undefined }, "description"],
  [work.velmoraMvpMilestoneUpdateInputSchema, { due_at: undefined }, "due_at"],
  [projects.velmoraMvpPersonalIssueSchema, { status: "IN_REVIEW" }, "status"],
  [activity.velmoraMvpCloudAgentActivityPayloadSchema, { error_code: null }, undefined],
  [activity.velmoraMvpAgentActivityPayloadSchema, { error_code: null }, "error_code"],
  [runs.velmoraMvpProjectAgentRunStreamStatusSchema, { state: "failed" }, "message"],
  [models.modelCloudWorkLimitSchema, { limit_cny: "1000000.00" }, undefined],
  [models.modelCloudWorkLimitSchema, { limit_cny: "1000000.5" }, "limit_cny"],
  [agents.velmoraMvpAgentConfigurationSchema, { model_ref: "m", model_configuration: BOUND }, undefined],
  [
    agents.velmoraMvpAgentConfigurationSchema,
    { model_ref: "n", model_configuration: BOUND },
    `model_configuration: ${BINDING}`,
  ],
  [
    agents.velmoraMvpCreateCloudAgentInputSchema,
    { capability_artifact_ids: [ID, ID] },
    "capability_artifact_ids: capability selections must be unique",
  ],
  [
    agents.velmoraMvpUpdateCloudAgentInputSchema,
    { display_name: undefined, description: undefined },
    ": display_name or description is required",
  ],
  [kestrun.kestrunTaskAttachmentDownloadInputSchema, { filename: " .. " }, "filename: 附件文件名不能包含路径"],
])("a changed sample %#", (rule, change, outcome) => {
  const problems = rule.safeParse({ ...(sampleOf(rule) as Fields), ...change }).error?.issues ?? [];
  const told = problems.map(({ path, message }) => (outcome?.includes(":") ? `${path}: ${message}` : `${path}`));
  expect(told).toEqual(outcome ? [outcome] : []);
});
