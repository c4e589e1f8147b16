// Sees to it that the scripts of the default skills are built from their present sources.
import { join } from "node:path";
import { newestChange } from "./newest-change.ts";

const SOURCES = [
  "packages/shared/src/utils",
  "scripts/skills",
  "scripts/start/build-skills.ts",
  "src/host/browser",
  "src/main/lib/files/plain-text.ts",
  "package-lock.json",
];

export const SKILLS_WITH_SCRIPTS = ["docx", "xlsx", "pptx", "pdf"] as const;

export function builtScript(skill: string): string {
  return `resources/default-skills/${skill}/scripts/${skill}.mjs`;
}

export async function prepareSkills(root: string): Promise<void> {
  if (skillsAreBuilt(root)) return;
  const { buildSkills } = await import("./build-skills.ts");
  await buildSkills(root);
}

function skillsAreBuilt(root: string): boolean {
  const built = SKILLS_WITH_SCRIPTS.map((skill) => newestChange(join(root, builtScript(skill))));
  return Math.min(...built) > Math.max(...SOURCES.map((path) => newestChange(join(root, path))));
}
