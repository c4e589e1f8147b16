// Transcripts contain the paths of files on the other machine. Those of imported files are replaced by their paths on
// this one.
import { readFile, writeFile } from "node:fs/promises";
import { rewriteSourceToDest } from "@velmora/shared/utils/moved-folder.ts";

/** Changes the unpacked transcript. `folder` is the workspace's folder on this machine. */
export async function renameWorkspaceFolder(
  transcript: string,
  slug: string,
  folder: string,
  home: string,
): Promise<void> {
  const text = await readFile(transcript, "utf8");
  const source = findWorkspaceFolder(text, slug, home);
  if (source) await writeFile(transcript, rewriteSourceToDest(text, source, folder));
}

const LONGEST_PATH = 1000;

/**
 * Finds the workspace's folder in the first path of a JSON text. Below the home folder, its beginning is known;
 * elsewhere, it is only found if it contains no spaces.
 */
export function findWorkspaceFolder(json: string, slug: string, home: string): string | undefined {
  for (const separator of ["/", "\\"]) {
    const inJson = separator.replace("\\", "\\\\");
    const end = json.indexOf(["", "agent-workspaces", slug, ""].join(inJson));
    if (end < 0) continue;
    const before = json
      .slice(Math.max(0, end - LONGEST_PATH), end)
      .replaceAll(/\\(.)/g, (_, character) => (character === "n" ? "\n" : character));
    const starts = [home ? before.lastIndexOf(home + separator) : -1, before.search(/[^\s"'`<>()]*$/)];
    const root = starts.filter((start) => start >= 0).map((start) => before.slice(start));
    const found = root.find((path) => /^(?:[A-Za-z]:)?[\\/][^\n"<>|:]*$/.test(path));
    if (found) return [found, "agent-workspaces", slug].join(separator);
  }
  return undefined;
}
