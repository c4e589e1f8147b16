// Changes the paths in messages, drafts and lists after a session's folder was moved.

/**
 * Replaces the folder in every form in which a path is written: as it is, as a Windows path in JSON, and
 * percent-encoded.
 */
export function rewriteSourceToDest(content: string, sourceDir: string, destDir: string): string {
  const [source = "", destination = ""] = [sourceDir, destDir].map((path) => path.replace(/[/\\]+$/, ""));
  if (!source || source === destination) return content;
  const notations = [plain, inJson, encodeURIComponent, encodeURI];
  const replacements = new Map(notations.map((write) => [write(source), write(destination)]));
  let rewritten = content;
  for (const [from, to] of replacements) rewritten = rewritten.replaceAll(from, () => to);
  return rewritten;
}

const plain = (path: string) => path;
const inJson = (path: string) => path.replaceAll("\\", "\\\\");
