// Decides whether a shell line only reads. In plan mode, all others are refused. A line reads if each of its commands is
// known to read (`reading-programs.ts`). If in doubt, it is refused: the agent is told why, and has other tools for
// reading.
import { cutText } from "@velmora/shared/utils/cut-text.ts";
import { type Arguments, has } from "./reading-calls.ts";
import {
  NAMES_PROGRAM,
  READERS,
  READING_PROGRAMS,
  type ReadingRule,
  tellsOfItself,
  WRITES_FILE,
} from "./reading-programs.ts";
import { splitShellCommands } from "./shell-commands.ts";

/** Folders whose programs are those that their names say: of the system, and of a project's packages. */
const KNOWN_FOLDER =
  /^(?:(?:\/usr(?:\/local)?|\/opt\/homebrew)?\/s?bin|(?:.*\/)?node_modules\/\.bin|(?:.*\/)?\.?venv\/(?:bin|Scripts))\/(?=[^/]+$)/;

/** Matches nothing. */
const NONE = /(?!)/;

/** Programs that run another one, with those of their options that take a value. */
const WRAPPERS: Record<string, RegExp> = {
  sudo: /^-[ugCpRrtTDh]$/,
  doas: /^-[uC]$/,
  env: /^-[uC]$/,
  xargs: /^-[InPLdEsa]$/,
  timeout: /^-[sk]$/,
  nice: /^-n$/,
  ionice: /^-[cnp]$/,
  stdbuf: /^-[ioe]$/,
  exec: /^-a$/,
  npx: /^(?:-p|--package)$/,
  bunx: /^(?:-p|--package)$/,
  uvx: /^--(?:from|with)$/,
  ...Object.fromEntries(
    "command builtin nohup time coproc setsid busybox chronic unbuffer winpty pnpx"
      .split(" ")
      .map((name) => [name, NONE]),
  ),
};

/** The same for programs that run another one with a subcommand, such as "pnpm exec". */
const RUNNERS =
  /^(?:(?:pnpm|yarn|npm) exec|(?:pnpm|yarn) dlx|(?:uv|poetry|pipenv|pdm|pipx) run|bundle exec|mise exec) /;

const PYTHON_MODULES =
  /^(?:json\.tool|site|platform|sysconfig|calendar|pydoc|pip|pytest|mypy|flake8|pylint|ruff|black|isort|coverage|bandit)$/;

const KEYWORDS: readonly string[] = ["!", "{", "if", "then", "elif", "else", "while", "until", "do"];
/** Only begin or end what is made of other commands. */
const FRAMES: readonly string[] = ["}", "fi", "done", "esac", "for", "select", "case", "in"];

const REHEARSAL = /^--dry(?:-run)?(?:$|=(?!none|false))/;

const SHOWN_LENGTH = 60;
const SHOWN_SUBCOMMANDS = 5;

export const isReadOnlyCommand = (line: string): boolean => splitShellCommands(line).every(reads);

/** Tells the agent which command isn't known to read, and what it can use in its place. Undefined if the line reads. */
export function refuseWritingCommand(line: string): string | undefined {
  const words = splitShellCommands(line).find((command) => !reads(command));
  if (!words) return undefined;
  const command = words.join(" ");
  const program = words[0] ?? "";
  const subcommands = READING_PROGRAMS.get(program)?.reads?.match(/[\w-]+(?:\/[\w-]+)?/g) ?? [];
  const examples = subcommands.slice(0, SHOWN_SUBCOMMANDS).map((name) => `${program} ${name.replace("/", " ")}`);
  const instead =
    examples.length > 0 ? `${examples.join("、")} 等` : "read、grep、find，或 cat、ls、rg、git log、git diff 等";
  return `计划模式下只能运行只读命令，「${cutText(command, SHOWN_LENGTH)}」不在其中。可以改用 ${instead}；测试、安装和修改请写进计划，获批后再运行。`;
}

function reads(words: Arguments): boolean {
  const inner = unwrap(words);
  if (inner !== words) {
    const around = words.slice(0, words.length - inner.length);
    return !around.some((word) => NAMES_PROGRAM.test(word)) && reads(inner);
  }
  const [program, ...args] = words;
  if (program === undefined || FRAMES.includes(program)) return true;
  // The program's own command-line tool.
  if (/^\$\{?VELMORA_CLI\}?$/.test(program)) return args[0] === "session";
  // Windows and macOS ignore the case of a program's name.
  const name = program
    .replace(KNOWN_FOLDER, "")
    .replace(/^\.\/(?=(?:gradlew|mvnw)$)/, "")
    .replace(/\.exe$/i, "")
    .toLowerCase();
  const script = scriptOfShell(name, args);
  if (script !== undefined) return isReadOnlyCommand(script);
  if (name === "find") return findReads(args);
  if (name === "fd" || name === "fdfind") {
    // The program may be in the same word, as in "-xrm" and "--exec=rm".
    if (has(args, /^-[HIusigFalLp01q]*[xX]./)) return false;
    const words = args.flatMap((arg) => /^(--exec(?:-batch)?)=(.*)$/s.exec(arg)?.slice(1) ?? arg);
    return findReads(words, /^(?:-[HIusigFalLp01q]*[xX]|--exec(?:-batch)?)$/);
  }
  if (READERS.includes(name)) return true;
  const rule = READING_PROGRAMS.get(name);
  if (rule) return tellsOfItself(args) || follows(rule, args);
  return /^[\w.+-]+$/.test(name) && args.length === 1 && /^--(?:version|help)$/.test(args[0]!);
}

function follows(rule: ReadingRule, args: Arguments): boolean {
  const { never, neverAs, needs, most, valued = NONE, judge } = rule;
  if (args.some((arg) => never?.test(arg)) || neverAs?.test(args.join(" "))) return false;
  // Behind "--" stands no option.
  const options = args.slice(0, args.includes("--") ? args.indexOf("--") : undefined);
  if (options.some((arg, index) => WRITES_FILE.test(arg) && !valued.test(args[index - 1] ?? ""))) return false;
  if (needs && !args.some((arg) => needs.test(arg))) return false;
  const operands = args.filter((arg, index) => !/^-./.test(arg) && !valued.test(args[index - 1] ?? ""));
  if (most !== undefined && operands.length > most) return false;
  if (rule.reads === undefined && rule.rehearses === undefined) return judge?.(args) ?? true;
  return (
    isAmong(rule.reads, operands) ||
    (args.some((arg) => REHEARSAL.test(arg)) && isAmong(rule.rehearses, operands)) ||
    (operands.length < 2 && args.includes("--help")) ||
    (judge?.(args) ?? false)
  );
}

function isAmong(subcommands = "", operands: Arguments): boolean {
  return subcommands.split(/\s+/).some((entry) => {
    const parts = entry.replace("!", "").split("/");
    const isWhole = entry.endsWith("!");
    const length = entry === "!" ? 0 : parts.length;
    if (entry === "" || (isWhole && operands.length > length)) return false;
    return parts.slice(0, length).every((part, index) => part.split("|").includes(operands[index]!));
  });
}

/** The command without what only runs it: `sudo -u me X=1 timeout 5 ls` becomes `ls`. The same words if nothing does. */
function unwrap(words: Arguments): Arguments {
  const [first = "", second = ""] = words;
  if (KEYWORDS.includes(first) || /^\w+\+?=/.test(first)) return words.slice(1);
  // "command -v" only looks a program up.
  if (first === "command" && /^-[vV]$/.test(second)) return [];
  if (/^python[\d.]*$/.test(first)) {
    if (second === "manage.py") return words.slice(1);
    // A module of the project may have the name of another program.
    if (second === "-m" && PYTHON_MODULES.test(words[2] ?? "")) return words.slice(2);
  }
  if (RUNNERS.test(`${first} ${second} `)) return words.slice(words[2] === "--" ? 3 : 2);
  if (Object.hasOwn(WRAPPERS, first)) {
    let at = 1;
    while (/^-|^\w+=|^[\d.]+[smhd]?$/.test(words[at] ?? "")) at += WRAPPERS[first]!.test(words[at]!) ? 2 : 1;
    return words.slice(at);
  }
  return /^(?:docker|podman|nerdctl|kubectl|oc|docker-compose)$/.test(first) ? insideContainer(words) : words;
}

const CONTAINER_VALUED =
  /^(?:-[euwnfpc]|--(?:env|user|workdir|env-file|index|namespace|context|container|file|project-name))$/;

/** `docker exec -it web ls` becomes `ls`. */
function insideContainer(words: Arguments): Arguments {
  const start = words.indexOf("exec");
  const isExec =
    start > 0 &&
    words
      .slice(1, start)
      .every((word, index) => /^-|^(?:compose|container)$/.test(word) || CONTAINER_VALUED.test(words[index]!));
  if (!isExec) return words;
  const dashes = words.indexOf("--", start);
  if (dashes > 0) return words.slice(dashes + 1);
  let at = start + 1;
  while (words[at]?.startsWith("-")) at += CONTAINER_VALUED.test(words[at]!) ? 2 : 1;
  return words.slice(at + 1);
}

/** What a shell is told to run, here or on another computer. */
function scriptOfShell(name: string, args: Arguments): string | undefined {
  if (name === "ssh") {
    let at = 0;
    while (args[at]?.startsWith("-")) at += /^-[bcDEeFIiJLlmOopQRSWw]$/.test(args[at]!) ? 2 : 1;
    return args.slice(at + 1).join(" ") || undefined;
  }
  if (name === "watch") return args.slice(args.findIndex((arg) => !/^-|^[\d.]+$/.test(arg))).join(" ");
  if (name === "git" && args[0] === "submodule" && args[1] === "foreach") {
    return args.slice(args[2] === "--recursive" ? 3 : 2).join(" ");
  }
  if (name === "cmd" && /^\/{1,2}c$/i.test(args[0] ?? "")) return args.slice(1).join(" ");
  if (!/^(?:ba|z|da|k|fi)?sh$/.test(name)) return undefined;
  const at = args.findIndex((arg) => /^-[a-z]*c$/.test(arg));
  return at < 0 ? undefined : args[at + 1];
}

/** The commands after "-exec" must read, too. */
function findReads(args: Arguments, runs = /^-(?:exec|ok)(?:dir)?$/): boolean {
  return args.every((arg, index) => {
    if (/^-(?:delete|fls|fprint.*)$/.test(arg)) return false;
    if (!runs.test(arg)) return true;
    const rest = args.slice(index + 1);
    const end = rest.findIndex((word) => word === ";" || word === "+");
    return reads(end < 0 ? rest : rest.slice(0, end));
  });
}
