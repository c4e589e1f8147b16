// The system's own dialogs, shown by small programs that belong to the system. They work without a window of the
// program.
import { homedir } from "node:os";
import type { Dialogs, FileFilter, OpenDialogOptions } from "../host.ts";
import type { RunProgram } from "../run-program.ts";

export type SaveDialogOptions = Parameters<Dialogs["save"]>[0];

/** Each function fails if the program for it is missing. The caller then uses another way. */
export interface SystemDialogs {
  /** Absent if the program's own dialogs are better for people. */
  open?(options: OpenDialogOptions): Promise<string[]>;
  save?(options: SaveDialogOptions): Promise<string | null>;
  errorBox(title: string, message: string): Promise<void>;
}

export function createSystemDialogs(platform: NodeJS.Platform, run: RunProgram): SystemDialogs {
  if (platform === "darwin") return macDialogs(run);
  if (platform === "win32") return windowsDialogs(run);
  return linuxDialogs(run);
}

// --- Linux -----------------------------------------------------------------------------------------------------------

/** A character that file names don't contain. */
const SEPARATOR = "\u001f";

function linuxDialogs(run: RunProgram): SystemDialogs {
  async function choose(args: string[]): Promise<string[]> {
    const { code, output } = await run("zenity", ["--file-selection", ...args]);
    return code === 0 ? output.replace(/\n$/, "").split(SEPARATOR).filter(Boolean) : [];
  }
  const common = ({ title, defaultPath, filters = [] }: SaveDialogOptions): string[] => [
    ...(title ? [`--title=${title}`] : []),
    ...(defaultPath ? [`--filename=${defaultPath}`] : []),
    ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${extensions.map(anyCase).join(" ")}`),
  ];
  return {
    open: (options) =>
      choose([
        // Without a folder, the dialog would begin with the recent files, and new users have none.
        ...common({ ...options, defaultPath: `${options.defaultPath ?? homedir()}/` }),
        ...(options.folders ? ["--directory"] : []),
        ...(options.multiple ? ["--multiple", `--separator=${SEPARATOR}`] : []),
      ]),
    save: async (options) => (await choose(["--save", "--confirm-overwrite", ...common(options)]))[0] ?? null,
    async errorBox(title, message) {
      await run("zenity", ["--error", "--no-markup", "--width=520", `--title=${title}`, `--text=${message}`]);
    },
  };
}

function anyCase(extension: string): string {
  return [...new Set([extension, extension.toLowerCase(), extension.toUpperCase()])]
    .map((type) => `*.${type}`)
    .join(" ");
}

// --- macOS -----------------------------------------------------------------------------------------------------------

/** The options are passed as a JSON argument, so that their texts can't be executed. */
const MAC_SCRIPT = `function run([text]) {
  const { kind, title, message, folder, name, types, multiple } = JSON.parse(text);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  if (kind === "error") return app.displayAlert(title, { message, as: "critical" }), "";
  const options = { ...(title && { withPrompt: title }), ...(folder && { defaultLocation: Path(folder) }) };
  if (kind === "save") return String(app.chooseFileName({ ...options, ...(name && { defaultName: name }) }));
  if (multiple) options.multipleSelectionsAllowed = true;
  if (types && kind === "file") options.ofType = types;
  return [kind === "folder" ? app.chooseFolder(options) : app.chooseFile(options)].flat().map(String).join("\\n");
}`;

function macDialogs(run: RunProgram): SystemDialogs {
  /** A cancelled dialog ends with an error code. */
  async function show(options: Record<string, unknown>): Promise<string[]> {
    const { code, output } = await run("osascript", ["-l", "JavaScript", "-e", MAC_SCRIPT, JSON.stringify(options)]);
    return code === 0 ? output.split("\n").filter(Boolean) : [];
  }
  return {
    open: ({ title, defaultPath, filters, folders, multiple }) =>
      show({ kind: folders ? "folder" : "file", title, folder: defaultPath, types: knownTypes(filters), multiple }),
    async save({ title, defaultPath }) {
      const [, folder, name] = /^(.*\/)?([^/]*)$/.exec(defaultPath ?? "") ?? [];
      return (await show({ kind: "save", title, folder, name }))[0] ?? null;
    },
    async errorBox(title, message) {
      await show({ kind: "error", title, message });
    },
  };
}

function knownTypes(filters: FileFilter[] = []): string[] | undefined {
  const types = filters.flatMap(({ extensions }) => extensions);
  return types.length > 0 && !types.includes("*") ? types : undefined;
}

// --- Windows ---------------------------------------------------------------------------------------------------------

/** The texts are passed in variables, so that they can't be executed. */
const WINDOWS_ERROR = `
Add-Type -AssemblyName System.Windows.Forms
[void][Windows.Forms.MessageBox]::Show($env:VELMORA_MESSAGE, $env:VELMORA_TITLE, 'OK', 'Error')
`;

/**
 * No dialogs for files here: they would open behind the browser, whose window belongs to another process. The one for
 * folders has no field for a path.
 */
function windowsDialogs(run: RunProgram): SystemDialogs {
  return {
    async errorBox(title, message) {
      const args = ["-NoProfile", "-STA", "-Command", WINDOWS_ERROR];
      await run("powershell.exe", args, { env: { VELMORA_TITLE: title, VELMORA_MESSAGE: message } });
    },
  };
}
