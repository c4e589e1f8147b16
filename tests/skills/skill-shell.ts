// Runs the scripts of skills like an agent: in a shell, with a copy of the skill's folder and nothing else, and without
// usable "node" and "python" commands.
import { execFile } from "node:child_process";
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

export const RESOURCES = join(import.meta.dirname, "../../resources");

export interface Outcome {
  failed: boolean;
  output: string;
}

export function createSkillShell() {
  const folder = mkdtempSync(join(tmpdir(), "skills-"));
  const project = join(folder, "项目");
  mkdirSync(project);
  mkdirSync(join(folder, "bin"));
  for (const program of ["node", "python", "python3"]) {
    writeFileSync(join(folder, "bin", program), `#!/bin/sh\necho another ${program}; exit 9\n`, { mode: 0o755 });
  }

  /** Copies a folder of the resources, such as "bin", and returns its path. */
  function copyOf(path: string): string {
    const copy = join(folder, "我的技能", path);
    if (!existsSync(copy)) cpSync(join(RESOURCES, path), copy, { recursive: true });
    return copy;
  }

  function skillFolder(skill: string): string {
    return copyOf(
      join(existsSync(join(RESOURCES, "default-skills", skill)) ? "default-skills" : "curated-skills", skill),
    );
  }

  function runLine(line: string, variables: NodeJS.ProcessEnv = {}): Promise<Outcome> {
    const PATH = `${join(folder, "bin")}:${process.env.PATH}`;
    const env = { ...process.env, PATH, NODE_PATH: "", VELMORA_NODE: process.execPath, ...variables };
    return new Promise((resolve) => {
      execFile("bash", ["-c", line], { cwd: project, env }, (error, stdout, stderr) => {
        resolve({ failed: Boolean(error), output: stdout + stderr });
      });
    });
  }

  /** Runs the command from "SKILL.md". `$SKILL` in the arguments is the skill's folder. */
  function runSkill(skill: string, args: string, input = "", variables: NodeJS.ProcessEnv = {}): Promise<Outcome> {
    const line = `"\${VELMORA_NODE:-node}" "$SKILL/scripts/${skill}.mjs" ${args} <<'EOF'\n${input}\nEOF`;
    return runLine(line, { SKILL: skillFolder(skill), ...variables });
  }

  return { project, copyOf, runLine, runSkill, remove: () => rmSync(folder, { recursive: true, force: true }) };
}
