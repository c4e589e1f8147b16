// The updater's own log, which stays short enough to be sent along with a report.
import { appendFileSync, statSync } from "node:fs";
import { format } from "node:util";
import { renameWhenFree } from "../../../host/busy-files.ts";

export type UpdaterLogger = Record<"info" | "warn" | "error" | "debug", (...values: unknown[]) => void>;

/** Without a path, only the console gets the lines. */
export function createUpdaterLogger(
  filePath?: string,
  { maxBytes = 1_048_576, prefix = "[更新]" } = {},
): UpdaterLogger {
  const writer =
    (level: keyof UpdaterLogger) =>
    (...values: unknown[]) => {
      console[level](level === "debug" ? `${prefix}:debug` : prefix, ...values);
      if (!filePath) return;
      try {
        const size = statSync(filePath, { throwIfNoEntry: false })?.size ?? 0;
        if (size >= maxBytes) renameWhenFree(filePath, `${filePath}.old`);
        appendFileSync(
          filePath,
          `${new Date().toISOString()} ${level.toUpperCase()} ${values.map(render).join(" ")}\n`,
        );
      } catch {
        // The console has the line.
      }
    };
  return { info: writer("info"), warn: writer("warn"), error: writer("error"), debug: writer("debug") };
}

function render(value: unknown): string {
  if (value instanceof Error) return value.stack ?? value.message;
  return typeof value === "string" ? value : format("%o", value);
}
