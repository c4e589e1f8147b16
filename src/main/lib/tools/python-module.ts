// `python -m NAME` first looks for the module in the folder in which it is started. A project's files may be a stranger's,
// so an installed module goes first here. The project's own is only taken if there is no other.
import { basename, join } from "node:path";
import type { McpServerRuntimeConfig } from "./mcp-config.ts";

const PYTHON = /^(?:python|pypy)[\d.]*w?(?:\.exe)?$|^pyw?(?:\.exe)?$/i;
const MODULE = /^-([^-cmWX]*)m(.*)$/;
/** The options behind which a value stands. */
const WITH_VALUE = /^-[^-cmWX]*[WX]$|^--check-hash-based-pycs$/;

const isPython = (command = "") => PYTHON.test(basename(command.replaceAll("\\", "/")));

export function installedModuleFirst<Start extends Required<Pick<McpServerRuntimeConfig, "command" | "args">>>(
  start: Start,
): Start {
  const { command, args } = start;
  const isBehindShell = /^\/c$/i.test(args[0] ?? "") && isPython(args[1]);
  if (!isBehindShell && !isPython(command)) return start;
  for (let at = isBehindShell ? 2 : 0; args[at]?.startsWith("-"); at++) {
    const [option, others, attached] = MODULE.exec(args[at]!) ?? [];
    if (option) {
      const rest = attached ? [attached, ...args.slice(at + 1)] : args.slice(at + 1);
      const before = [...args.slice(0, at), ...(others ? [`-${others}`] : [])];
      return rest.length > 0
        ? { ...start, args: [...before, join(import.meta.dirname, "run-module.py"), ...rest] }
        : start;
    }
    if (WITH_VALUE.test(args[at]!)) at++;
  }
  return start;
}
