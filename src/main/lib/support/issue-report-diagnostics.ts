// Collects the last errors of a session's runs for a report, and limits the size of the report's data.
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { join } from "node:path";
import { RUN_ERROR_LOG_FILE } from "../run/run-error-log.ts";
import { redactReportText, redactReportValue } from "./report-redaction.ts";

export type Diagnostics = Record<string, unknown>;

const LOG_TAIL_BYTES = 128 * 1024;
const LOG_LINES = 12;
const LOG_LINE_LENGTH = 4096;
const BUDGET_BYTES = 95_000;
const ERROR_LENGTH = { untouched: 512, longest: 8000, shortestTried: 256 };

/** Reads the error log in `folder` and the one before it, oldest lines first. */
export function readRunErrors(folder: string, sessionId: string): string[] {
  const log = join(folder, RUN_ERROR_LOG_FILE);
  return [`${log}.1`, log].flatMap((file) => readReportErrorLog(file, sessionId)).slice(-LOG_LINES);
}

export function readReportErrorLog(path: string, sessionId: string): string[] {
  return readLastLines(path)
    .filter((line) => line.includes(JSON.stringify(sessionId)))
    .slice(-LOG_LINES)
    .map((line) => redactReportText(redactAsJson(line)).slice(0, LOG_LINE_LENGTH));
}

function readLastLines(path: string): string[] {
  let file: number | undefined;
  try {
    file = openSync(path, "r");
    const start = Math.max(0, fstatSync(file).size - LOG_TAIL_BYTES);
    const tail = Buffer.alloc(LOG_TAIL_BYTES);
    const lines = tail.toString("utf8", 0, readSync(file, tail, 0, tail.length, start)).split("\n");
    return start > 0 ? lines.slice(1) : lines;
  } catch {
    // Usually there is no log. The report can be sent without it.
    return [];
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

function redactAsJson(line: string): string {
  try {
    return JSON.stringify(redactReportValue(JSON.parse(line)));
  } catch {
    // The line is incomplete. Its escaped line breaks are replaced, since a key right after one would not be found.
    return line.replace(/\\[nrt]/g, " ");
  }
}

/**
 * Removes old errors of runs first, then old failed requests, then the end of the error's text. The rest may still be
 * too large.
 */
export function fitDiagnosticsBudget(diagnostics: Diagnostics, maxBytes = BUDGET_BYTES): Diagnostics {
  const fitted = { ...diagnostics };
  const fits = (changes?: Diagnostics) => Buffer.byteLength(JSON.stringify({ ...fitted, ...changes })) <= maxBytes;

  for (const name of ["runtime_errors", "failed_api_requests"]) {
    const list = fitted[name];
    if (!Array.isArray(list)) continue;
    for (let dropped = 1; dropped <= list.length && !fits(); dropped++) fitted[name] = list.slice(dropped);
  }

  const { error } = fitted;
  if (fits() || typeof error !== "string" || error.length <= ERROR_LENGTH.untouched) return fitted;
  const cutTo = (length: number) => ({ error: `${error.slice(0, length)}…` });
  let length = Math.min(error.length, ERROR_LENGTH.longest);
  while (length >= ERROR_LENGTH.shortestTried && !fits(cutTo(length))) length = Math.floor(length / 2);
  return { ...fitted, ...cutTo(length) };
}
