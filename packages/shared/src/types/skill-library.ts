// The shared skill library as pages see and change it.
import * as z from "zod";
import { maxUnits } from "../utils/schema.ts";

export const skillSlugSchema = z.string().trim().min(1).max(128);

export const librarySkillViewSchema = z.object({
  slug: z.string(),
  name: z.string(),
  description: z.string().optional(),
  version: z.string().optional(),
  enabled: z.boolean(),
  /** Where the skill comes from: the program, the market, a workspace, or the user or an agent, in this order. */
  origin: z.enum(["default", "market", "workspace", "imported"]),
  /** True if the content was changed after the skill was added. */
  edited: z.boolean().optional(),
  // The names of the specialists and workspaces that use the skill. Empty if it is switched off
  usedBy: z.array(z.string()),
  usedByWorkspaces: z.array(z.string()),
});

export type LibrarySkillView = z.infer<typeof librarySkillViewSchema>;

export const librarySkillDetailSchema = librarySkillViewSchema.extend({
  /** The text of the skill file, without its front matter. */
  instructions: z.string(),
});

export type LibrarySkillDetail = z.infer<typeof librarySkillDetailSchema>;

const skillName = z.string().trim().min(1, "请填写技能名称");
const skillDescription = z.string().trim().min(1, "请填写用途说明");
const skillInstructions = z.string().trim().min(1, "请填写技能内容");

export const createLibrarySkillInputSchema = z.strictObject({
  name: skillName.check(maxUnits(40)),
  description: skillDescription.check(maxUnits(500, "用途说明")),
  instructions: skillInstructions.check(maxUnits(20_000, "技能内容")),
});

export type CreateLibrarySkillInput = z.infer<typeof createLibrarySkillInputSchema>;

/** Has no maximum lengths, so that longer skills from elsewhere can also be edited. */
export const updateLibrarySkillInputSchema = z.strictObject({
  slug: skillSlugSchema,
  name: skillName,
  description: skillDescription,
  instructions: skillInstructions,
});

export type UpdateLibrarySkillInput = z.infer<typeof updateLibrarySkillInputSchema>;

export const librarySkillSlugInputSchema = z.strictObject({ slug: skillSlugSchema });

export type LibrarySkillSlugInput = z.infer<typeof librarySkillSlugInputSchema>;

export const setLibrarySkillEnabledInputSchema = z.strictObject({ slug: skillSlugSchema, enabled: z.boolean() });

export type SetLibrarySkillEnabledInput = z.infer<typeof setLibrarySkillEnabledInputSchema>;

export const setWorkspaceLibrarySkillEnabledInputSchema = z.strictObject({
  workspaceSlug: z.string().trim().min(1).max(200),
  slug: skillSlugSchema,
  enabled: z.boolean(),
});

export type SetWorkspaceLibrarySkillEnabledInput = z.infer<typeof setWorkspaceLibrarySkillEnabledInputSchema>;
