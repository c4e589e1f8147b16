// The limits of personal memory. The personal service and the account's local copy both check them.
import * as z from "zod";
import { MEMORY_TOPICS, type PersonalMemoryEntry, type PersonalMemoryState } from "./personal.ts";

export const MEMORY_LIMITS = { content: 500, quote: 1000, sources: 8 } as const;

export const memoryTopicSchema = z.enum(MEMORY_TOPICS);
export const memoryContentSchema = z.string().trim().min(1).max(MEMORY_LIMITS.content);

/** Where a new entry comes from. The service adds the time. */
export const memoryEvidenceSchema = z.object({
  sessionId: z.string().max(128),
  messageId: z.string().max(128),
  quote: z.string().max(MEMORY_LIMITS.quote),
  kind: z.enum(["explicit", "automatic", "manual"]),
});

export type MemoryEvidence = z.infer<typeof memoryEvidenceSchema>;

export const memoryEntrySchema: z.ZodType<PersonalMemoryEntry> = z.object({
  id: z.uuid(),
  topic: memoryTopicSchema,
  content: memoryContentSchema,
  updatedAt: z.number(),
  sources: z.array(memoryEvidenceSchema.extend({ at: z.number() })).max(MEMORY_LIMITS.sources),
});

export const memoryStateSchema: z.ZodType<PersonalMemoryState> = z.object({
  enabled: z.boolean(),
  automatic: z.boolean(),
  revision: z.int().min(0),
  entries: z.array(memoryEntrySchema),
});

/** An earlier text of an entry, and why it was replaced. */
export interface MemoryVersion {
  at: number | string;
  reason: string;
  content: string;
}

/** Something that a person has said in a run: a message, or an answer to a question of the agent. */
export interface PersonRequest {
  messageId: string;
  text: string;
  /** What the agent has said since the person's previous message, and what its tools have refused. */
  before: string;
}
