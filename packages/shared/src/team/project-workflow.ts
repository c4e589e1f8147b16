// The tasks of a Kestrun project with what they wait for, and a plan of new ones.
import * as z from "zod";
import { list, matching, text, uuidSchema } from "./fields.ts";

export const projectWorkflowQuerySchema = z.strictObject({ project_id: uuidSchema });
export const dependencySchema = z.object({ id: uuidSchema, title: z.string(), status: z.string() });

export const projectWorkflowSchema = z.object({
  project_id: uuidSchema,
  project_name: z.string(),
  observed_at: z.string(),
  counts: z.record(z.string(), z.number()),
  tasks: z.array(
    z.object({
      id: uuidSchema,
      title: z.string(),
      status: z.string(),
      assignee_name: z.string().nullable(),
      assignee_type: z.string().nullable(),
      reviewer_name: z.string().nullable(),
      description: z.string().nullable(),
      completion_notes: z.string().nullable(),
      updated_at: z.string().nullable(),
      due_date: z.string().nullable(),
      predecessors: z.array(dependencySchema),
      blocking_tasks: z.array(dependencySchema),
      results_available: z.boolean(),
    }),
  ),
});

/** Each field is checked by itself: keys need not be unique, and predecessors need not exist. */
export const projectTaskPlanSchema = z.strictObject({
  project_id: uuidSchema,
  milestone_id: uuidSchema.optional(),
  tasks: list(
    z.strictObject({
      key: matching(/^[A-Za-z0-9_-]{1,40}$/),
      title: text(1, 300),
      description: text(0, 20_000),
      acceptance_criteria: text(1, 4000),
      assignee_project_membership_id: uuidSchema,
      reviewer_project_membership_id: uuidSchema,
      predecessor_keys: list(z.string(), 50),
    }),
    50,
  ).min(1),
});
