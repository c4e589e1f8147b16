// A small log of failed runs beside the agent loop's session files. A problem report attaches its last lines, so no
// secret may get into it. Writing it never disturbs the run.
import { appendFileSync, existsSync, mkdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { redactSecrets } from "@velmora/shared/utils/secrets.ts";
import { renameWhenFree } from "../../../host/busy-files.ts";

export const RUN_ERROR_LOG_FILE = "agent-runtime-errors.jsonl";

const MAX_LOG_BYTES = 2 * 1024 * 1024;
const MAX_FIELD_LENGTH = 4096;

export interface AgentRunErrorRecord {
  timestamp: string;
  sessionId: string;
  /** Where the run failed. */
  stage: string;
  error: ErrorDetail;
  cause?: ErrorDetail;
}

export interface ErrorDetail {
  name: string;
  message: string;
  code?: string;
  status?: number;
}

/** `secrets` are struck out wherever they stand. */
export function recordAgentRunError(
  folder: string,
  sessionId: string,
  stage: string,
  failure: unknown,
  secrets: string[] = [],
): void {
  try {
    const cause = (failure as { cause?: unknown } | null | undefined)?.cause;
    const record: AgentRunErrorRecord = {
      timestamp: new Date().toISOString(),
      sessionId,
      stage,
      error: describe(failure, secrets),
      cause: cause === undefined ? undefined : describe(cause, secrets),
    };
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const file = join(folder, RUN_ERROR_LOG_FILE);
    if (existsSync(file) && statSync(file).size > MAX_LOG_BYTES) {
      rmSync(`${file}.1`, { force: true });
      renameWhenFree(file, `${file}.1`);
    }
    appendFileSync(file, `${JSON.stringify(record)}\n`, { mode: 0o600 });
  } catch {
    // Ignored: the run has already failed, and losing a line of the log is no reason for a second error.
  }
}

function describe(failure: unknown, secrets: string[]): ErrorDetail {
  const { name, message, code, status } = (failure ?? {}) as Record<string, unknown>;
  const clean = (text: string) => sanitize(text, secrets);
  return {
    name: clean(typeof name === "string" && name ? name : "Error"),
    message: clean(typeof message === "string" ? message : String(failure)),
    code: typeof code === "string" ? clean(code) : undefined,
    status: typeof status === "number" ? status : undefined,
  };
}

function sanitize(text: string, secrets: string[]): string {
  const known = secrets.filter(Boolean).reduce((rest, secret) => rest.replaceAll(secret, "[REDACTED]"), text);
  return redactSecrets(known).slice(0, MAX_FIELD_LENGTH);
}
