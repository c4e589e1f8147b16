// The places of the interface that the guide can point at. A step names one by its edition, a point and its key.
import type { CompanionEdition } from "../types/companion.ts";

const TARGET_EDITIONS = {
  "work.new": "both",
  "chat.model": "both",
  "chat.input": "both",
  "chat.send": "both",
  "chat.reply": "both",
  "chat.attach": "both",
  "chat.files": "both",
  "chat.skills": "team",
  "nav.agents": "both",
  "nav.mcp": "both",
  "nav.workflows": "both",
  "workflows.create": "both",
  "nav.automations": "both",
  "nav.tools": "personal",
  "org.agents": "team",
  "org.create": "team",
  "projects.nav": "team",
  "projects.create": "team",
  "task.new": "team",
} as const;

export type CompanionTargetKey = keyof typeof TARGET_EDITIONS;
export type PersonalTargetKey = {
  [Key in CompanionTargetKey]: (typeof TARGET_EDITIONS)[Key] extends "team" ? never : Key;
}[CompanionTargetKey];

export function listCompanionTargets(edition: CompanionEdition): CompanionTargetKey[] {
  const keys = Object.keys(TARGET_EDITIONS) as CompanionTargetKey[];
  return keys.filter((key) => TARGET_EDITIONS[key] === "both" || TARGET_EDITIONS[key] === edition);
}

/** Nothing for a target of another edition, or an unknown one. */
export function readCompanionTarget(target: string, edition: CompanionEdition): CompanionTargetKey | undefined {
  return listCompanionTargets(edition).find((key) => target === `${edition}.${key}`);
}
