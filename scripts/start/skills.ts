// Sees to it that the scripts of the default skills are built from their present sources.
import { stat } from "node:fs/promises";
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
  if (await skillsAreBuilt(root)) return;
  const { buildSkills } = await import("./build-skills.ts");
  await buildSkills(root);
}

async function skillsAreBuilt(root: string): Promise<boolean> {
  const built = SKILLS_WITH_SCRIPTS.map(async (skill) => {
    const info = await stat(join(root, builtScript(skill))).catch(() => null);
    return info?.mtimeMs ?? 0;
  });
  const changes = SOURCES.map((path) => newestChange(join(root, path)));
  return Math.min(...(await Promise.all(built))) > Math.max(...(await Promise.all(changes)));
}
