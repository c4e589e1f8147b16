// Decides whether a shell line only reads. In plan mode, all others are refused. If in doubt, a line is refused too:
// the agent is told why, and has other tools for reading.
import { splitShellCommands } from "./shell-commands.ts";

/** Searched in the whole line. */
const WRITING_PATTERNS: readonly RegExp[] = [
  /(?<![0-9&])>/,
  // After a digit or "&", redirections to the null device or to other descriptors write no file.
  /[0-9&]>(?!>?\s*(?:&[\d-]|\/dev\/null(?![\w./-])))/,
  /\b(rm|rmdir)\s/,
  /\bsed\s+[^|&;]*-i/,
  /\b(chmod|chown|chattr|truncate)\s/,
  /\b(mv|cp)\s/,
  /\b(mkdir|touch|mktemp)\s/,
  /\b(npm|pnpm|yarn|bun)\s+(install|i\b|add|remove|uninstall|update|upgrade|link|unlink)\b/,
  /\bpip[23]?\s+(install|uninstall|upgrade)\b/,
  /\b(apt|apt-get|brew|yum|dnf)\s+(install|remove|purge|uninstall|upgrade)\b/,
  /\bgit\s+(commit|push|checkout\s+-[bB]|branch\s+-[mMdD]|merge\b|rebase\b|reset\b|stash\s+(drop|pop)\b|add\b|apply\b|cherry-pick\b)/,
  /\b(kill|killall|pkill)\s/,
  /\b(node|python[23]?|ruby|perl|php)\s+[^-]/,
];

/**
 * The program's own command-line tool, alone and with plain arguments. It only reads, even if the text that it looks
 * for resembles a command that writes.
 */
const SESSION_TOOL = /^"\$VELMORA_CLI" session(?: +(?:[\p{L}\d_.=-]+|'[^']*'|"[^"$`\\]*"))*$/u;

const OWN_TOOL = /^\$\{?VELMORA_CLI\}?$/;

const HARMLESS_REDIRECTION = /[0-9&]>>?\s*(?:&[\d-]|\/dev\/null)/g;

const SYSTEM_FOLDER = /^(\/usr(\/local)?|\/opt\/homebrew)?\/s?bin\/[^/]+$/;

type Arguments = readonly string[];

const always = () => true;
const hasOption = (args: Arguments, option: RegExp) => args.some((arg) => option.test(arg));
/** Whether the arguments contain one of these commands, such as "run" of "docker run". */
const says = (commands: string) => (args: Arguments) => args.some((arg) => commands.split(" ").includes(arg));

const TOOLCHAIN_COMMANDS =
  "run build test bench check install uninstall add remove update upgrade generate get fmt format fix clean publish new init sync";

/** For each program, a function that says whether a call with these arguments may change something. */
const WRITING_PROGRAMS: readonly [RegExp, (args: Arguments) => boolean][] = [
  [/^(tee|dd|ln|patch|wget|eval|source|\.|function|parallel)$/, always],
  [/^(alias|trap)$/, (args) => args.length > 0],
  [/^(ffmpeg|soffice|magick|convert)$/, always],
  // These are also in the patterns above, which miss them if they are quoted or come after "xargs" at the end of a
  // line.
  [/^(rm|rmdir|unlink|mv|cp|mkdir|touch|mktemp|chmod|chown|chattr|truncate|kill|killall|pkill)$/, always],
  [/^g?sed$/, sedWrites],
  [/^(install|rsync|scp|split|csplit|shred|mkfifo|mknod|chgrp|rename|trash|zip|cpio|sponge|ditto|ar)$/, always],
  [/^(npx|pnpx|bunx|uvx|pipx)$/, runsCode],
  [
    /^(npm|pnpm|yarn)$/,
    ([command = ""]) => /^(run|run-script|exec|dlx|x|ci|init|create|start|test|t|build|pack|publish)$/.test(command),
  ],
  [/^make$/, (args) => !hasOption(args, /^(-[a-zA-Z]*[nqvh]|--(dry-run|just-print|question|version|help))/)],
  [/^(sort|shuf|iconv|tree|pandoc|base64)$/, (args) => hasOption(args, /^(-[a-zA-Z]*o|--output)/)],
  [/^(uniq|xxd)$/, (args) => args.filter((arg) => !/^-|^\d+$/.test(arg)).length > 1],
  [/^[gm]?awk$/, awkWrites],
  [/^(g|bsd)?tar$/, (args) => !/^-?[a-zA-Z]*t[a-zA-Z]*$/.test(args[0] ?? "") && !hasOption(args, /^(-t|--list)$/)],
  [
    /^(g|b|pig)(un)?z(ip2?)?$|^(un)?(xz|lzma|zstd|lz4|compress)$/,
    (args) => !hasOption(args, /^(-[a-z]*[clt]|--(stdout|list|test))/),
  ],
  [/^unzip$/, (args) => !hasOption(args, /^-[a-z]*[lptvZ]/)],
  [/^(7z[az]?|unrar|rar)$/, ([command = ""]) => !/^[lt]$/.test(command)],
  [/^(ba|z|da|k|c|tc|fi)?sh$|^(pwsh|powershell|cmd)$/, runsCode],
  [/^(node|nodejs|bun|deno|tsx|python[\d.]*|ruby|perl|php|lua|osascript)$/, runsCode],
  [/^(cargo|go|dotnet|swift|flutter|uv|poetry|composer|gem|bundle|conda)$/, says(TOOLCHAIN_COMMANDS)],
  [/^(pytest|jest|vitest|mvn|gradle|cmake|ninja|javac|gcc|g\+\+|clang(\+\+)?)$/, runsCode],
  [/^tsc$/, (args) => !hasOption(args, /^(--noEmit|-v|--version|--showConfig)$/)],
  [/^(prettier|eslint|stylelint|biome|ruff|gofmt)$/, (args) => hasOption(args, /^(-w|--write|--fix|--fix-.*|format)$/)],
  [/^(black|isort|rustfmt)$/, (args) => !hasOption(args, /^--(check|check-only|diff|version)$/)],
  [/^(docker|podman)(-compose)?$/, says("run build up down start stop restart kill rm rmi pull push create prune cp")],
  [/^kubectl$/, says("apply create delete edit patch replace scale run rollout drain label annotate set cp")],
  [/^(systemctl|service|launchctl)$/, says("start stop restart reload enable disable mask kill load unload bootout")],
  [/^gh$/, says("create merge close reopen edit delete comment review checkout clone fork sync")],
  [
    /^(psql|mysql|mariadb|sqlite3)$/,
    (args) => hasOption(args, /(^|[;=])\s*(insert|update|delete|drop|alter|create|replace)\b/i),
  ],
  [/^crontab$/, (args) => !args.includes("-l")],
  [/^find$/, findWrites],
  [/^git$/, gitWrites],
  [/^curl$/, curlSaves],
  // Programs of Windows.
  [/^(start|copy|xcopy|robocopy|move|ren|del|erase|rd|md|mklink|format|subst|attrib|takeown|setx|explorer)$/, always],
  [/^(taskkill|shutdown|msiexec|rundll32|regsvr32|regedit|mshta|[cw]script|diskpart|bcdedit|netsh|wmic|wsl)$/, always],
  [/^(reg|schtasks|sc|net|winget|choco|scoop)$/, ([command = ""]) => !WINDOWS_LOOKS.test(command)],
  [/^icacls$/, (args) => args.length > 1],
];

/** Git Bash passes on a "/" at the beginning only if it is written twice. */
const WINDOWS_LOOKS = /^(\/{0,2}(query|\?)|queryex|qc|compare|view|statistics|list|search|show|info)$/i;

/** Programs that run another one, with those of their options that take a value. */
const WRAPPERS: Partial<Record<string, RegExp>> = {
  sudo: /^-[ugCp]$/,
  env: /^-[uC]$/,
  xargs: /^-[InPLdEsa]$/,
  timeout: /^-[sk]$/,
  nice: /^-n$/,
  command: /^$/,
  exec: /^-a$/,
  nohup: /^$/,
  time: /^$/,
  builtin: /^$/,
  coproc: /^$/,
  setsid: /^$/,
  stdbuf: /^-[ioe]$/,
  ionice: /^-[cnp]$/,
  doas: /^-[uC]$/,
  busybox: /^$/,
};
const KEYWORDS: readonly string[] = ["!", "{", "if", "then", "elif", "else", "while", "until", "do"];

export function isReadOnlyCommand(line: string): boolean {
  if (SESSION_TOOL.test(line.trim())) return true;
  if (WRITING_PATTERNS.some((pattern) => pattern.test(line))) return false;
  return !splitShellCommands(line.replace(HARMLESS_REDIRECTION, " ")).some(writes);
}

function writes(words: Arguments): boolean {
  const [program, ...args] = unwrap(words);
  if (program === undefined) return false;
  // It isn't known what other programs do than those of the system, nor which program a variable names.
  if (/[/\\]/.test(program) && !SYSTEM_FOLDER.test(program)) return true;
  if (program.includes("$") && !OWN_TOOL.test(program)) return true;
  const given = program.replace(/^.*[/\\](?=.)/, "").replace(/\.exe$/i, "");
  // Windows and macOS ignore the case of a program's name, but the patterns above only know the lower case.
  const name = given.toLowerCase();
  if (name !== given && WRITING_PATTERNS.some((pattern) => pattern.test([name, ...args].join(" ")))) return true;
  return WRITING_PROGRAMS.some(([pattern, mayWrite]) => pattern.test(name) && mayWrite(args));
}

/** The command without the programs that only run it: `sudo -u me X=1 timeout 5 ls` becomes `ls`. */
function unwrap(words: Arguments): Arguments {
  let start = 0;
  for (;;) {
    const first = words[start] ?? "";
    const takesValue = Object.hasOwn(WRAPPERS, first) ? WRAPPERS[first] : undefined;
    if (takesValue) {
      // "command -v" only looks a program up.
      if (first === "command" && /^-[vV]$/.test(words[start + 1] ?? "")) return [];
      start += 1;
      while (/^-|^\w+=|^[\d.]+[smhd]?$/.test(words[start] ?? "")) start += takesValue.test(words[start]!) ? 2 : 1;
    } else if (KEYWORDS.includes(first) || /^\w+=/.test(first)) start += 1;
    else return words.slice(start);
  }
}

/**
 * False only if a shell or interpreter is asked for its version or help. Without arguments, it would run code from a
 * pipe.
 */
function runsCode(args: Arguments): boolean {
  return args.length === 0 || !args.every((arg) => /^(-v|-V|-h|--version|--help)$/.test(arg));
}

/**
 * sed can write in place, through a script file whose content isn't known, or with the commands and flags "w" and "e".
 */
function sedWrites(args: Arguments): boolean {
  return hasOption(args, /^(-[a-zA-Z]*[iIf]|--in-place|--file)|(^|[;{}\n\d$!]|\/[gpiI]*)\s*[wWe]\s+\S/);
}

/** awk can run commands, with `system` or with a "|" in its script. One within quotes has no effect. */
function awkWrites(args: Arguments): boolean {
  const scripts = args.map((arg) => arg.replace(/"[^"]*"/g, '""'));
  return hasOption(scripts, /^(inplace|-f)$|\bsystem\s*\(|(^|[^|])\|\s*(["&]|getline)/);
}

function findWrites(args: Arguments): boolean {
  return args.some(
    (arg, index) => /^-(delete|fls|fprint.*)$/.test(arg) || (/^-(exec|ok)/.test(arg) && writes(args.slice(index + 1))),
  );
}

const GIT_WRITING_COMMANDS =
  /^(clean|restore|checkout|switch|pull|init|clone|fetch|am|revert|mv|rm|gc|prune|format-patch|update-ref|bisect)$/;
const isOperand = (arg: string) => !arg.startsWith("-");

function gitWrites(args: Arguments): boolean {
  let start = 0;
  while (args[start]?.startsWith("-")) start += /^-[cC]$/.test(args[start]!) ? 2 : 1;
  const [command = "", action] = args.slice(start);
  if (command === "stash") return action !== "list" && action !== "show";
  if (GIT_WRITING_COMMANDS.test(command) || hasOption(args, /^--output\b/)) return true;
  if (command === "config") {
    if (hasOption(args, /^(--(un|re)|--edit|-e$)/)) return true;
    return !hasOption(args, /^(--get|--list|-l$|get$|list$)/) && args.slice(start).filter(isOperand).length > 2;
  }
  if (command === "branch" || command === "tag") {
    const lists = hasOption(args, /^(-l$|--(list|contains|merged|no-merged|points-at))/);
    return !lists && args.slice(start + 1).some(isOperand);
  }
  if (/^(remote|worktree|submodule|notes)$/.test(command))
    return !/^(-v|--verbose|list|show|status|get-url)$/.test(action ?? "list");
  return WRITING_PATTERNS.some((pattern) => pattern.test(`git ${args.slice(start).join(" ")}`));
}

const CURL_WRITING_OPTION = /^--(output|dump-header|cookie-jar)$/;
/** Short options of curl that may have their value in the same word. */
const CURL_VALUE_LETTERS = "AbCdeEFHKmPQrtTuUwxXyYz";

function curlSaves(args: Arguments): boolean {
  const isFile = (value = "") => value !== "-" && value !== "/dev/null";
  return args.some((arg, index) => {
    if (arg.startsWith("--")) {
      return arg.startsWith("--remote-name") || (CURL_WRITING_OPTION.test(arg) && isFile(args[index + 1]));
    }
    if (!arg.startsWith("-")) return false;
    for (let at = 1; at < arg.length; at++) {
      const letter = arg[at]!;
      if (letter === "O") return true;
      if ("oDc".includes(letter)) return isFile(arg.slice(at + 1) || args[index + 1]);
      if (CURL_VALUE_LETTERS.includes(letter)) return false;
    }
    return false;
  });
}
