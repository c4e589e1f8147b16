// The updater's own log. Its length is limited, so that it can be sent with a report.
import { appendFileSync, statSync } from "node:fs";
import { format } from "node:util";
import { renameWhenFree } from "../../../host/busy-files.ts";

export type UpdaterLogger = Record<"info" | "warn" | "error" | "debug", (...values: unknown[]) => void>;

/** Without a path, the lines are only written to the console. */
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
        // Ignored, since the console has the line.
      }
    };
  return { info: writer("info"), warn: writer("warn"), error: writer("error"), debug: writer("debug") };
}

function render(value: unknown): string {
  if (value instanceof Error) return value.stack ?? value.message;
  return typeof value === "string" ? value : format("%o", value);
}
