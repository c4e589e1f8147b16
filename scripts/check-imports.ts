// Checks which folder imports what, and that no import cycle exists. Type-only imports count for the folder rules,
// but not for cycles: they are gone at run time. Tests may import everything.
import { readdir, readFile } from "node:fs/promises";
import { builtinModules } from "node:module";
import { dirname, join, normalize, relative, sep } from "node:path";

interface FolderRule {
  folder: string;
  /** The folders of this repository that may be imported, including the folder itself. */
  may: string[];
  /** The libraries that may be imported: all if absent, all but those of Node.js, or only the listed ones. */
  packages?: "no-node" | string[];
}

const PAGE_GROUND = ["pages/rules", "pages/state", "packages/shared/src"];
/** The frame puts all other areas of the pages together, so none of them may import it. */
const SHELL = "pages/shell";

/** For each file, the first rule whose folder contains it applies. */
const RULES: FolderRule[] = [
  { folder: "packages/shared/src", may: ["packages/shared/src"], packages: ["zod"] },
  { folder: "packages/core/src", may: ["packages/core/src", "packages/shared/src"] },
  { folder: "packages/documents/src", may: ["packages/documents/src", "packages/shared/src"] },
  { folder: "packages/session-core/src", may: ["packages/session-core/src", "packages/shared/src"] },
  { folder: "packages/dynamic-workflow/src", may: ["packages/dynamic-workflow/src", "packages/shared/src"] },
  {
    folder: "packages/dynamic-workflow-runtime/src",
    may: ["packages/dynamic-workflow-runtime/src", "packages/dynamic-workflow/src"],
  },
  {
    // Each script becomes a single file, so it may only import parts of the core that need no others.
    folder: "packages/skills/src",
    may: [
      "packages/skills/src",
      "packages/documents/src",
      "packages/session-core/src",
      "packages/shared/src",
      "src/host/browser",
      ...["storage/replace-file.ts", "storage/safe-file.ts", "files/plain-text.ts", "chat-tools/http-request.ts"].map(
        (file) => `src/main/lib/${file}`,
      ),
    ],
  },
  { folder: "src/host", may: ["src/host", "packages/shared/src/utils/one-at-a-time.ts"] },
  {
    folder: "src/main/page-bridge",
    may: ["src/main/page-bridge", "packages/shared/src", "src/host/bridge/page-transport.ts"],
    packages: "no-node",
  },
  {
    folder: "src/main/ipc",
    may: ["src/main/ipc", "src/main/lib", "src/personal", "src/host", "packages"],
  },
  {
    folder: "src/main/lib",
    may: ["src/main/lib", "src/main/release-config.json", "src/host", "packages"],
  },
  { folder: "src/main", may: ["src", "packages", "services/local"] },
  { folder: "src/personal", may: ["src/personal", "src/main/lib/storage", "src/host", "packages"] },
  { folder: "src/utility", may: ["src/utility", "src/main/lib", "src/host", "packages"] },
  {
    folder: "pages/ui",
    may: ["pages/ui", "pages/rules/platform.ts", "pages/rules/errors.ts", "packages/shared/src"],
    packages: "no-node",
  },
  { folder: "pages/rendering", may: ["pages/rendering", "pages/ui", ...PAGE_GROUND], packages: "no-node" },
  { folder: "pages/window", may: ["pages/window", "pages/ui", ...PAGE_GROUND], packages: "no-node" },
  { folder: "pages/rules", may: PAGE_GROUND, packages: "no-node" },
  { folder: "pages/state", may: PAGE_GROUND, packages: "no-node" },
  { folder: "pages", may: ["pages", "packages/shared/src"], packages: "no-node" },
  {
    folder: "services/local",
    may: [
      "services/local",
      "packages/shared/src",
      ...["network.ts", "network-failure.ts"].map((file) => `src/main/lib/models/${file}`),
    ],
  },
];

/** Libraries that only one folder may import. */
const RESERVED_PACKAGES = [{ pattern: /^@earendil-works\//, folder: "src/main/lib/agent-loop" }];

const CORE = "src/main/lib";
/** The core's ground: an area may import those before it. */
const GROUND_AREAS = [
  "storage",
  "settings",
  "environment",
  "files",
  "workspaces",
  "agent-loop",
  "models",
  "sessions",
  "run",
  "media",
  "streams",
  "run-queue",
  "approvals",
  "skills",
  "workspace-setup",
  "adapters",
  "tools",
  "prompts",
  "access",
  "previews",
  "windows",
  "orchestrator",
];
/** The only files of the ground areas that may import features. All other areas are features. */
const FEATURE_TABLES = ["tools/run-tools.ts", "orchestrator/delete-session.ts", "sessions/session-belongings.ts"].map(
  (file) => `${CORE}/${file}`,
);

/** Every other area of the pages is a feature. The shell and a conversation put the features together. */
const SHARED_PAGE_AREAS = ["conversation", "drafts", "rendering", "rules", "shell", "state", "testing", "ui", "window"];
/** The files of features that other features may import. */
const GIVEN_BY_FEATURES = [
  "chat/default-model-picker.tsx",
  "chat/side-question.ts",
  "dictation/voice-dictation-button.tsx",
  "files/default-app.tsx",
  "support/issue-report-dialog.tsx",
  "support/issue-report-link.tsx",
].map((file) => `pages/${file}`);

const TEAM = "packages/shared/src/team";
/** The personal edition pays nothing for the team's records: it imports their types, and at run time only these. */
const TEAM_AT_RUN_TIME: Record<string, (entry: Import) => boolean> = {
  "names.ts": () => true,
  "members.ts": ({ from }) => isInside(from, "src/main/page-bridge"),
  "invitation-link.ts": ({ from, atLoad }) => from === "src/main/start/invitation-link.ts" && !atLoad,
  "issue.ts": ({ from }) => from === "pages/conversation/results/project-tasks.ts",
};

/** The one module that may rename a file, since it knows what to do when the file is busy. */
const BUSY_FILES = "src/host/busy-files.ts";
const RENAMES = /import \{[^}]*\brename(Sync)?\b[^}]*\} from "node:fs/;

const IMPORT = /(?:^|\n)\s*(import|export)\s+(type\s+)?(?:[^"';]*?\sfrom\s*)?["']([^"']+)["']/g;
const DYNAMIC_IMPORT = /\bimport\(\s*["']([^"']+)["']\s*\)/g;

interface Import {
  from: string;
  target: string;
  /** True if the import isn't only for types, and happens while the module is loaded. */
  atLoad: boolean;
  onlyTypes?: boolean;
}

export async function checkImports(root: string): Promise<string[]> {
  const files: string[] = [];
  for (const folder of ["packages", "src", "pages", "services"]) await collect(join(root, folder), files);
  const graph = new Map<string, string[]>();
  const problems: string[] = [];

  for (const file of files) {
    const path = relative(root, file).split(sep).join("/");
    if (/\.test\.tsx?$|\/test-[^/]+\.tsx?$/.test(path)) continue;
    const text = await readFile(file, "utf8");
    const imports = readImports(path, text);
    if (path.startsWith("src/") && path !== BUSY_FILES && RENAMES.test(text))
      problems.push(`${path}: renames a file by itself, not with ${BUSY_FILES}`);
    for (const entry of imports) {
      const problem = judge(entry) ?? judgeDirection(entry) ?? judgeFeature(entry) ?? judgeTeamImport(entry);
      if (problem) problems.push(`${path}: ${problem}`);
    }
    graph.set(
      path,
      imports.filter((entry) => entry.atLoad && isOurs(entry.target)).map((entry) => entry.target),
    );
  }
  return [...problems, ...findCycles(graph)];
}

async function collect(folder: string, files: string[]): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    if (entry.name === "node_modules" || entry.name === "dist") continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await collect(path, files);
    else if (/\.tsx?$/.test(entry.name)) files.push(path);
  }
}

export function readImports(from: string, text: string): Import[] {
  const code = text.replace(/\/\*[\s\S]*?\*\//g, "").replace(/^\s*\/\/.*$/gm, "");
  const found: Import[] = [];
  for (const match of code.matchAll(IMPORT)) {
    const onlyTypes = Boolean(match[2]);
    found.push({ from, target: resolveTarget(from, match[3]!), atLoad: !onlyTypes, onlyTypes });
  }
  for (const match of code.matchAll(DYNAMIC_IMPORT)) {
    found.push({ from, target: resolveTarget(from, match[1]!), atLoad: false });
  }
  return found;
}

function resolveTarget(from: string, target: string): string {
  if (target.startsWith("."))
    return normalize(join(dirname(from), target))
      .split(sep)
      .join("/");
  const own = /^@velmora\/([^/]+)\/(.+)$/.exec(target);
  return own ? `packages/${own[1]}/src/${own[2]}` : target;
}

function isOurs(target: string): boolean {
  return /^(packages|src|pages|services|resources|scripts|tests)\//.test(target);
}

function isInside(path: string, folder: string): boolean {
  return path === folder || path.startsWith(`${folder}/`);
}

function judge({ from, target }: Import): string | null {
  const rule = RULES.find((candidate) => isInside(from, candidate.folder));
  if (isOurs(target)) {
    if (!rule || rule.may.some((folder) => isInside(target, folder)) || target.startsWith("resources/")) return null;
    return `${rule.folder} may not import ${target}`;
  }
  const isNode = target.startsWith("node:") || builtinModules.includes(target);
  if (rule?.packages === "no-node" && isNode) return `${rule.folder} may not import ${target}`;
  if (Array.isArray(rule?.packages) && !rule.packages.includes(target.split("/")[0]!)) {
    return `${rule.folder} may not import ${target}`;
  }
  for (const { pattern, folder } of RESERVED_PACKAGES) {
    if (pattern.test(target) && !isInside(from, folder)) return `only ${folder} may import ${target}`;
  }
  return null;
}

function judgeDirection({ from, target }: Import): string | null {
  if (isInside(target, "pages/testing") && !isInside(from, "pages/testing")) return `only tests may import ${target}`;
  if (isInside(target, SHELL) && ![SHELL, "pages/testing"].some((folder) => isInside(from, folder)))
    return `${target} is a part of the frame, which imports the others`;
  if (!isInside(from, CORE) || !isInside(target, CORE) || FEATURE_TABLES.includes(from)) return null;
  const heightOf = (path: string) => GROUND_AREAS.findIndex((area) => isInside(path, `${CORE}/${area}`));
  if (heightOf(from) === -1) return null;
  if (heightOf(target) === -1) return `only features and their tables may import ${target}`;
  return heightOf(target) > heightOf(from) ? `${target} lies above this area` : null;
}

function judgeFeature({ from, target }: Import): string | null {
  const featureOf = (path: string) => {
    const [root, area, file] = path.split("/");
    return root === "pages" && file && !SHARED_PAGE_AREAS.includes(area!) ? area : undefined;
  };
  const [importer, owner] = [featureOf(from), featureOf(target)];
  if (!importer || !owner || importer === owner || GIVEN_BY_FEATURES.includes(target)) return null;
  return `${target} is a part of another feature: what pages share lies in pages/ui, state, rules or drafts`;
}

function judgeTeamImport(entry: Import): string | null {
  const { from, target, onlyTypes } = entry;
  if (onlyTypes || !isInside(target, TEAM) || isInside(from, TEAM)) return null;
  return TEAM_AT_RUN_TIME[target.slice(TEAM.length + 1)]?.(entry) ? null : `only types may be imported from ${target}`;
}

function findCycles(graph: Map<string, string[]>): string[] {
  const state = new Map<string, "open" | "done">();
  const cycles: string[] = [];
  const trail: string[] = [];
  const visit = (file: string): void => {
    state.set(file, "open");
    trail.push(file);
    for (const next of graph.get(file) ?? []) {
      if (state.get(next) === "open")
        cycles.push(`import cycle: ${[...trail.slice(trail.indexOf(next)), next].join(" -> ")}`);
      else if (!state.has(next) && graph.has(next)) visit(next);
    }
    trail.pop();
    state.set(file, "done");
  };
  for (const file of graph.keys()) if (!state.has(file)) visit(file);
  return cycles;
}
