// The fixed rules by which a tool call runs at once or waits for the person: tools that write files, tools that never ask,
// shell commands that only read, and shell commands that are marked as dangerous.

/** The tools that change the file that they name, also those of older transcripts. */
export const WRITING_TOOLS: readonly string[] = ["Write", "Edit", "MultiEdit", "NotebookEdit"];

export const SAFE_TOOLS: readonly string[] = [
  "Read",
  "Glob",
  "Grep",
  "WebSearch",
  "WebFetch",
  "BrowserObserve",
  "BrowserFind",
  "BrowserNavigate",
  "BrowserClick",
  "BrowserAct",
  "BrowserFill",
  "BrowserPress",
  "BrowserHover",
  "BrowserDrag",
  "BrowserScroll",
  "BrowserExtract",
  "BrowserSelectOption",
  "BrowserScreenshot",
  "BrowserListTabs",
  "BrowserNewTab",
  "BrowserSelectTab",
  "BrowserCloseTab",
  "BrowserClose",
  "BrowserPreviewOpen",
  "TodoRead",
  "TodoWrite",
  "TaskOutput",
];

/** Commands that only read. A name counts only as a whole word: "file/run.sh" is another program than "file". */
export const SAFE_BASH_PATTERNS: readonly RegExp[] = [
  /^git\s+(?:status|log|diff|show|branch|remote|tag)(?=\s|$)/,
  /^(?:ls|head|tail|grep|rg|which|uname|tree|wc|file|stat|du|df)(?=\s|$)/,
  /^(?:pwd|env|whoami)$/,
  /^(?:node|bun)\s+--version$/,
  /^npm\s+(?:list|ls|view|info|outdated)(?=\s|$)/,
  /^bun\s+pm\s+ls(?=\s|$)/,
];

/** A command that begins like one of these is dangerous, letter case aside. */
export const DANGEROUS_COMMANDS: readonly string[] = [
  "rm",
  "rmdir",
  "sudo",
  "su",
  "chmod",
  "chown",
  "mv",
  "dd",
  "kill",
  "killall",
  "pkill",
  "git push",
  "git reset",
  "git rebase",
  "git checkout",
  "git clean",
  "git branch -D",
  "git branch -d",
  "npm publish",
  "curl",
  "wget",
  "ssh",
  "scp",
];

/** Pipes, redirections into files, lists of commands, and commands inside a command. Reading from a file is none. */
const DANGEROUS_STRUCTURE = /[|>;&`\n]|\$\(|<\(|-(?:exec|delete)(?!\w)/;

export function isSafeBashCommand(command: string): boolean {
  const text = command.trim();
  if (hasDangerousStructure(text) || isDangerousCommand(text)) return false;
  return SAFE_BASH_PATTERNS.some((pattern) => pattern.test(text)) && hasOnlyReadingOptions(text);
}

export function hasDangerousStructure(command: string): boolean {
  return DANGEROUS_STRUCTURE.test(command);
}

export function isDangerousCommand(command: string): boolean {
  const text = command.trim().toLowerCase();
  return DANGEROUS_COMMANDS.some((beginning) => text.startsWith(beginning.toLowerCase()));
}

/** Options with which a reading program writes a file or starts another program. */
const CHANGING_OPTIONS: Record<string, RegExp> = {
  git: /^--(?:output|ext-diff)(?:=|$)/,
  tree: /^-\w*[oR]/,
  rg: /^--(?:pre|hostname-bin)(?:=|$)/,
  file: /^(?:-\w*C|--co)/,
};

/**
 * "git branch" and "git tag" create something when they get a plain word, unless an option of `LISTING_BY_PATTERN`
 * makes them list.
 */
const LISTING_OPTION =
  /^(?:-[ailrv]+|--(?:all|remotes|verbose|show-current|ignore-case|sort|format|(?:no-)?(?:column|color|abbrev))(?:=.*)?)$/;
const LISTING_BY_PATTERN = /^(?:-l|-n\d*|--(?:list|(?:no-)?contains|(?:no-)?merged|points-at)(?:=.*)?)$/;
const LISTING_REMOTES = /^(?:|-v|--verbose|(?:show|get-url)(?: [\w./-]+)?)$/;

function hasOnlyReadingOptions(command: string): boolean {
  const program = /^\w+/.exec(command)?.[0] ?? "";
  const changing = CHANGING_OPTIONS[program];
  if (!changing) return true;
  const words = readWords(command);
  if (!words || words.some((word) => changing.test(word))) return false;
  if (program !== "git") return true;

  const [, subcommand, ...rest] = words;
  if (subcommand === "remote") return LISTING_REMOTES.test(rest.join(" "));
  if (subcommand !== "branch" && subcommand !== "tag") return true;
  const byPattern = rest.some((word) => LISTING_BY_PATTERN.test(word));
  return rest.every((word) =>
    word.startsWith("-") ? LISTING_OPTION.test(word) || LISTING_BY_PATTERN.test(word) : byPattern,
  );
}

const QUOTED = /'([^']*)'|"((?:\\.|[^"\\])*)"|\\(.)/gs;

/** The words as the program receives them. Undefined if the shell would first replace variables or braces. */
function readWords(command: string): string[] | undefined {
  // Quotes can hide an option. What only had to be quoted for the shell's sake becomes "_", which no option contains.
  const text = command.replace(QUOTED, (_, single?: string, double?: string, escaped?: string) => {
    const literal = double?.replace(/\\.|\$(?![\w{@*#?!$-])/gs, "_");
    return literal?.replace(/[\s{]/g, "_") ?? (single ?? escaped ?? "").replace(/[\s{$]/g, "_");
  });
  return /\$|\{[^{}]*(?:,|\.\.)[^{}]*\}/.test(text) ? undefined : text.trim().split(/\s+/);
}
