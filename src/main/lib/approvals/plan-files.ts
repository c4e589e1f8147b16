// Which files count as plans: Markdown files in the session's plan folder, reached without any link. In plan mode these
// are the only files that an agent may write.
import { createHash } from "node:crypto";
import { lstatSync, readFileSync, realpathSync } from "node:fs";
import { basename, extname, isAbsolute, join, relative, resolve, sep } from "node:path";
import type { PlanDocument } from "@velmora/shared/types/agent-session.ts";
import { isPathWithinRoot } from "../storage/real-path.ts";

const MAX_PLAN_DOCUMENT_BYTES = 1_048_576;

/** Also true for a file that doesn't exist yet. */
export function isSessionPlanMarkdownPath(filePath: string, planDirectory: string | undefined): boolean {
  if (!planDirectory || !isAbsolute(filePath) || !isMarkdown(filePath)) return false;
  const folder = resolve(planDirectory);
  const file = resolve(filePath);
  if (file === folder || !isPathWithinRoot(file, folder)) return false;
  try {
    if (!lstatSync(folder).isDirectory()) return false;
    return isPlainWay(folder, relative(folder, file).split(sep));
  } catch {
    return false;
  }
}

/** The plan as it is now, or nothing when the path names no valid one. */
export function resolvePlanDocument(value: unknown, planDirectory: string | undefined): PlanDocument | undefined {
  if (typeof value !== "string" || !isAbsolute(value.trim()) || !planDirectory) return undefined;
  try {
    const candidate = resolve(value.trim());
    const status = lstatSync(candidate);
    if (!lstatSync(planDirectory).isDirectory() || !status.isFile()) return undefined;
    const filePath = realpathSync(candidate);
    const isPlan = isPathWithinRoot(filePath, realpathSync(planDirectory)) && isMarkdown(filePath);
    if (!isPlan || status.size > MAX_PLAN_DOCUMENT_BYTES) return undefined;
    return { filePath, displayName: basename(filePath), contentHash: hashOf(readFileSync(filePath)) };
  } catch (error) {
    console.warn("[ExitPlanService] 忽略无效计划文档:", error);
    return undefined;
  }
}

/** The plan's text, if the file is still the one that was submitted. */
export function readSubmittedPlan({ filePath, contentHash }: PlanDocument): string | undefined {
  try {
    const status = lstatSync(filePath);
    if (!status.isFile() || status.size > MAX_PLAN_DOCUMENT_BYTES) return undefined;
    const bytes = readFileSync(filePath);
    return hashOf(bytes) === contentHash ? bytes.toString() : undefined;
  } catch {
    // A file that is gone or locked counts as changed.
    return undefined;
  }
}

const hashOf = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");

function isMarkdown(path: string): boolean {
  return extname(path).toLowerCase() === ".md";
}

/** Whether the file and all folders on the way to it are no links. Those that don't exist yet are allowed. */
function isPlainWay(folder: string, names: readonly string[]): boolean {
  let path = folder;
  for (const [position, name] of names.entries()) {
    path = join(path, name);
    const entry = lstatSync(path, { throwIfNoEntry: false });
    if (!entry) return true;
    if (position === names.length - 1 ? !entry.isFile() : !entry.isDirectory()) return false;
  }
  return true;
}
