// Recognises a model that runs in a circle: it makes the same call again and again, and gets the same result.

export interface AnsweredCall {
  name: string;
  arguments: unknown;
  /** The result as the model has read it. */
  result: string;
}

/** Begins the error of a run that was stopped because it went in a circle. */
export const IN_CIRCLE = "REPEATED_TOOL_CALL: ";

/** From this call on, the model is told that it has the result already. */
export const TOLD_AT = 3;
/** After this many equal calls, the run is stopped. */
export const STOPPED_AFTER = 6;

export const ALREADY_HERE =
  "（这个调用和前几次完全相同，结果也相同，你已经有这个结果了。不要再重复它：直接使用结果，换一种做法，或者答复用户。）";
export const sayInCircle = (name: string): string =>
  `模型连续 ${STOPPED_AFTER} 次用同样的参数调用 ${name}，得到的都是同样的结果，已停止。可以换个说法重试，或换一个模型。`;

/** Calls that may be repeated, because they wait for something, or because their result changes by itself. */
const MAY_REPEAT =
  /^(?:Browser|Computer)|(?:^|_)(?:browser|screenshot|press|click|scroll|tap|swipe|next|wait|status|progress|poll|sleep|get_runs)|puppeteer|devtools|delegation|process_output|Wait|Status/;
const WAITING_COMMAND = /\b(?:sleep|wait|timeout|Start-Sleep|ping)\b/;
/** Looks how far a process is that was left running. The folder is that of its output. */
const LOOKS_AFTER =
  /(?:^|[;&\n])\s*(?:ps|pgrep|jobs|tasklist|Get-Process|tail\b[^;&|\n]*\.(?:log|out))\b|velmora-command-/;

/** Matches ids in results, which are different each time. They are ignored when results are compared. */
const IDS = /[0-9a-f]{8}-[0-9a-f-]{27}|\b(?=[a-z]*\d)[0-9a-f]{12,}\b|"\w*id\\?"\s*:\s*(?:\\?"[^"]*"|\d+)/gi;

/** For each call, how many equal ones stand in a row there, with itself. 0 if it may be repeated. */
export function countRepeats(calls: readonly AnsweredCall[]): number[] {
  let last: { made: string; result: string } | undefined;
  let count = 0;
  return calls.map((call) => {
    if (mayRepeat(call)) {
      last = undefined;
      return 0;
    }
    const now = { made: `${call.name} ${JSON.stringify(call.arguments)}`, result: call.result };
    // The results of calls that differ aren't searched for ids: there may be many, and this runs before each request.
    const isSame = now.made === last?.made && withoutIds(now.result) === withoutIds(last.result);
    count = isSame ? count + 1 : 1;
    last = now;
    return count;
  });
}

const withoutIds = (result: string) => result.replaceAll(IDS, "#");

function mayRepeat({ name, arguments: input }: AnsweredCall): boolean {
  const { command, code, path } = (input ?? {}) as Record<string, unknown>;
  const waits = (text: unknown) => typeof text === "string" && (WAITING_COMMAND.test(text) || LOOKS_AFTER.test(text));
  return MAY_REPEAT.test(name) || waits(command) || waits(code) || LOOKS_AFTER.test(String(path));
}
