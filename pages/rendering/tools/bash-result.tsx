import { CollapsibleOutput } from "./collapsible-output.tsx";
import type { ToolResultProps } from "./result-blocks.tsx";
import { readText } from "./tool-input.ts";

const ERROR_START = /^(?:error:|error |fatal:|warning:|stderr:)/i;
const ERROR_WORD = /traceback|exception/i;

export function classifyOutputLine(line: string): "normal" | "error" {
  return ERROR_START.test(line) || ERROR_WORD.test(line) ? "error" : "normal";
}

/** Colours, cursor movements and window titles. */
const CONTROL_SEQUENCE = /\u001b(?:\][^\u0007\u001b]*(?:\u0007|\u001b\\)|\[[0-?]*[ -/]*[@-~]|[ -/]*[0-~])/g;

/** Lines that were overwritten, as by a progress bar. */
const OVERWRITTEN = /^[^\n]*\r(?=[^\r\n])/gm;

/** Returns the text that a terminal would show in the end. */
export function readAsTerminal(output: string): string {
  return output.replace(CONTROL_SEQUENCE, "").replace(OVERWRITTEN, "");
}

/** A small terminal: the command, and what it printed. */
export function BashResultView({ input, result, isError }: ToolResultProps) {
  const command = readText(input, "command");
  return (
    <CollapsibleOutput
      content={result && readAsTerminal(result)}
      render={(shown) => (
        <div className="terminal select-text border border-transparent dark:border-line whitespace-pre-wrap break-all rounded-lg px-3.5 py-2.5 font-mono text-[12px] leading-[1.65]">
          {command && (
            <div className="select-none text-(--terminal-soft)">
              <span className="text-(--terminal-prompt)">$</span> {command}
            </div>
          )}
          {shown.split("\n").map((line, index) => {
            const isErrorLine = isError || classifyOutputLine(line) === "error";
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: a line is identified by its index
              <div key={index} className={isErrorLine ? "text-(--terminal-error)" : undefined}>
                {line || "\u200b"}
              </div>
            );
          })}
        </div>
      )}
    />
  );
}
