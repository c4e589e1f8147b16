// A work's folder has moved, and texts name files in it: messages, drafts and lists.

/** In every notation of a path: as it is, as a Windows path inside a JSON text, and percent-encoded as in a chip's token or a link. */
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
