// Tells which transcripts hold a word. A search program looks through thousands of them in the time that it takes to read
// a few here.
import { execFile } from "node:child_process";
import { MENTION_KINDS, nameMentions } from "@velmora/shared/utils/mention-tokens.ts";
import { getAgentSessionsDir } from "../storage/config-paths.ts";

/**
 * Returns the ids of sessions: of these, or of all. Some of them may not hold the word after all, but no other does.
 * Undefined if the search program can't tell.
 */
export type FindHolders = (
  word: string,
  sessionIds?: readonly string[],
  signal?: AbortSignal,
) => Promise<ReadonlySet<string> | undefined>;

/** Up to any place in a text of JSON. */
const INTO_TEXT = String.raw`"(?>[^"\\]|\\.)*?`;

/**
 * Those in which somebody has said it. What tools were given and have returned isn't searched: it is the greatest part,
 * and holds many words in each transcript that nobody has said.
 */
export const findWhereSaid: FindHolders = (word, sessionIds) => {
  const saying = String.raw`(?:.*?"text"|(?!.*?"content": ?\[).*?"content"): ?${INTO_TEXT}`;
  // A chip without a name of its own is shown by a word that the transcript doesn't have, such as "Todo".
  const chips = MENTION_KINDS.map((kind) => `&${kind}:`).filter((chip) =>
    nameMentions(`${chip}-`).toLowerCase().includes(word),
  );
  return searchTranscripts(
    `^(?!.*?"type": ?"tool_result")${saying}(?:${[spell(word), ...chips].join("|")})`,
    sessionIds,
  );
};

/** Those that tell of a file with the word in its name. */
export const findWhereNamed: FindHolders = (word, sessionIds, signal) =>
  searchTranscripts(String.raw`path": ?${INTO_TEXT}${spell(word)}(?:[^"/\\]|\\[^\\])*"`, sessionIds, signal);

/**
 * Signs that people read where the transcript has something else, so they can't be searched. The clip stands alone before the
 * name of an attached file.
 */
const SHOWN_ONLY = /@|^📎$/gu;
/** What the transcript has before the name in a mention, which may be read as one word with what stands around it. */
const BEFORE_NAME = String.raw`(?:@|[@/#&](?:${MENTION_KINDS.join("|")}):[^\s"]*?)?`;
/** Of a longer word, the beginning is searched, since command lines have a limit. */
const MOST_SIGNS = 24;

/**
 * The word in all ways in which it is written there: as in JSON, where other programs escape all but ASCII, and in mentions
 * as in an address.
 */
function spell(word: string): string {
  // "İ" is the only capital whose small letter consists of two signs.
  const signs =
    word
      .toWellFormed()
      .replace(SHOWN_ONLY, "")
      .match(/i\u0307?|./gsu) ?? [];
  const spelled = signs.slice(0, MOST_SIGNS).map((sign) => {
    const letters = [sign, sign.toUpperCase(), ...(sign.startsWith("i") ? ["İ"] : [])];
    const forms = letters.flatMap((letter) => {
      const written = JSON.stringify(letter).slice(1, -1);
      return [written, written.replace(/[^ -~]/g, escapeUnit), encodeURIComponent(letter)];
    });
    return `(?:${[...new Set(forms)].map((form) => form.replace(/[^\p{L}\p{N}]/gu, "\\$&")).join("|")})`;
  });
  return spelled.join(BEFORE_NAME);
}

const escapeUnit = (unit: string) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`;

const OPTIONS = [
  "--no-config",
  "--no-ignore",
  "--hidden",
  "--follow",
  "--text",
  "--pcre2",
  "--ignore-case",
  "--files-with-matches",
];
/** The file of a line, which may also be a complaint: "rg: ./ID.jsonl: No such file". */
const NAMED_FILE = /^(?:rg: )?(?:\.[/\\])?(.+?)\.jsonl/;

async function searchTranscripts(pattern: string, sessionIds?: readonly string[], signal?: AbortSignal) {
  // The import fails if the program isn't there.
  const ripgrep = await import("@vscode/ripgrep").catch(() => undefined);
  if (!ripgrep) return undefined;
  const places = sessionIds?.length ? sessionIds.map((id) => `${id}.jsonl`) : ["."];
  const options = { cwd: getAgentSessionsDir(), maxBuffer: 2 ** 26, windowsHide: true, signal };
  return new Promise<ReadonlySet<string> | undefined>((resolve) => {
    execFile(ripgrep.rgPath, [...OPTIONS, "-e", pattern, "--", ...places], options, (error, output, complaints) => {
      // 1: nothing was found. 2: some transcripts are missing, or couldn't be searched. Those may hold the word, too.
      const isDone = !error || error.code === 1 || error.code === 2;
      const ids = `${output}\n${complaints}`
        .split(/\r?\n/)
        .filter(Boolean)
        .map((line) => NAMED_FILE.exec(line)?.[1]);
      resolve(isDone && !ids.includes(undefined) ? new Set(ids as string[]) : undefined);
    });
  });
}
