// The companion, which shows tutorials, or the next step towards a goal of the user. Pages only import the types.
import * as z from "zod";
import { maxUnits } from "../utils/schema.ts";

const text = (maximum: number) => z.string().check(maxUnits(maximum));

export const companionEditionSchema = z.enum(["team", "personal"]);
export const companionCompletionSchema = z.enum(["input", "click", "visible", "reply-completed"]);
export const companionActionSchema = z.enum(["ask_user", "guide_element", "wait_for_progress", "complete"]);

export const companionStepSchema = z.object({
  id: text(64).min(1),
  title: text(80).min(1),
  body: text(500),
  /** The edition, a point and the key of a place in the interface. */
  target: text(100),
  completion: companionCompletionSchema,
  sample: text(300).default(""),
});

export const companionTutorialSchema = z.object({
  id: z.string(),
  revision: z.int().min(0),
  edition: companionEditionSchema,
  title: z.string(),
  description: z.string(),
  /** True if the tutorial is offered when the program is used for the first time. */
  first_run: z.boolean(),
  steps: z.array(companionStepSchema).min(1).max(30),
});

export const companionCatalogSchema = z.object({ tutorials: z.array(companionTutorialSchema) });

export const companionAgentMessageSchema = z.object({
  role: z.enum(["user", "assistant"]),
  content: text(2000).min(1),
});

export const companionVisibleTargetSchema = z.object({
  key: text(100).min(1),
  label: text(120).default(""),
  kind: z.enum(["button", "input", "nav", "area"]).default("button"),
  disabled: z.boolean().default(false),
  has_value: z.boolean().default(false),
});

/** What the page shows at the moment. */
export const companionObservationSchema = z.object({
  view: text(64).default("work"),
  view_label: text(80).default(""),
  role: text(64).default(""),
  can_manage_org: z.boolean().default(false),
  has_active_chat: z.boolean().default(false),
  chat_running: z.boolean().default(false),
  chat_has_input: z.boolean().default(false),
  chat_assistant_count: z.int().min(0).default(0),
  open_modal: text(120).default(""),
  visible_targets: z.array(companionVisibleTargetSchema).max(40).default([]),
  last_event: text(64).default("user_message"),
});

export const companionAgentTurnRequestSchema = z.object({
  goal: text(500).default(""),
  messages: z.array(companionAgentMessageSchema).min(1).max(24),
  observation: companionObservationSchema,
});

export const TURN_LIMITS = { reply: 600, title: 100, body: 600, prefill: 600, tip: 300, model: 100, quickReplies: 4 };

export const companionAgentTurnResponseSchema = z.object({
  action: companionActionSchema,
  reply: text(TURN_LIMITS.reply).min(1),
  title: text(TURN_LIMITS.title).default(""),
  body: text(TURN_LIMITS.body).default(""),
  target: z.string().nullable().default(null),
  completion: companionCompletionSchema.nullable().default(null),
  /** The section of the sidebar that should be opened. */
  navigate_view: z.string().nullable().default(null),
  /** A text that the person may put into a field. */
  prefill: text(TURN_LIMITS.prefill).default(""),
  concept_tip: text(TURN_LIMITS.tip).default(""),
  quick_replies: z.array(z.string()).max(TURN_LIMITS.quickReplies).default([]),
  model_used: text(TURN_LIMITS.model).default(""),
});

export type CompanionEdition = z.output<typeof companionEditionSchema>;
export type CompanionStep = z.output<typeof companionStepSchema>;
export type CompanionTutorial = z.output<typeof companionTutorialSchema>;
export type CompanionMessage = z.output<typeof companionAgentMessageSchema>;
export type CompanionVisibleTarget = z.output<typeof companionVisibleTargetSchema>;
export type CompanionObservation = z.output<typeof companionObservationSchema>;
export type CompanionTurnInput = z.input<typeof companionAgentTurnRequestSchema>;
export type CompanionTurnRequest = z.output<typeof companionAgentTurnRequestSchema>;
export type CompanionTurn = z.output<typeof companionAgentTurnResponseSchema>;

export interface CompanionCatalog extends z.output<typeof companionCatalogSchema> {
  /** The person to whom the progress belongs, or null if nobody is signed in. */
  identity: string | null;
}
