// Undoes the changes of a patch in a text that may have changed since.

interface Hunk {
  /** The first line, counted from 0. */
  start: number;
  before: string[];
  after: string[];
  /** How many lines at the beginning and at the end weren't changed. */
  leading: number;
  trailing: number;
}

/** Parts that can't be found in the text any more are left out. */
export function undoPatch(text: string, patch: string): string {
  const lines = text.split("\n");
  for (const hunk of readHunks(patch).reverse()) {
    for (let context = Math.max(hunk.leading, hunk.trailing); context >= 0; context--) {
      const [skipped, cut] = [Math.max(hunk.leading - context, 0), Math.max(hunk.trailing - context, 0)];
      const after = hunk.after.slice(skipped, hunk.after.length - cut);
      const place = after.length > 0 ? findNearest(lines, after, hunk.start + skipped) : -1;
      if (place < 0) continue;
      lines.splice(place, after.length, ...hunk.before.slice(skipped, hunk.before.length - cut));
      break;
    }
  }
  return lines.join("\n");
}

function readHunks(patch: string): Hunk[] {
  return patch
    .replaceAll("\r", "")
    .split(/^@@ -\d+(?:,\d+)? \+/m)
    .slice(1)
    .map((section) => {
      const lines = section.split("\n").slice(1);
      const side = (marks: string) =>
        lines.filter((line) => line && marks.includes(line[0]!)).map((line) => line.slice(1));
      const changed = (line: string) => line[0] === "+" || line[0] === "-";
      const shown = lines.filter((line) => line && line[0] !== "\\");
      return {
        start: Number.parseInt(section, 10) - 1,
        before: side(" -"),
        after: side(" +"),
        leading: shown.findIndex(changed),
        trailing: shown.length - 1 - shown.findLastIndex(changed),
      };
    });
}

function findNearest(lines: readonly string[], wanted: readonly string[], near: number): number {
  let best = -1;
  for (let place = 0; place + wanted.length <= lines.length; place++) {
    if (best >= 0 && Math.abs(place - near) >= Math.abs(best - near)) continue;
    if (wanted.every((line, index) => lines[place + index] === line)) best = place;
  }
  return best;
}
