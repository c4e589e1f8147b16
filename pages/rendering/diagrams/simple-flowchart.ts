// The fast renderer leaves out in silence whatever it doesn't know: Chinese names, groups, notes, some arrows. So it
// only gets flowcharts in which it reads every sign.

const LETTER = '[^"[\\](){}|#*~`]';
const LABEL = `(?:"${LETTER}+"|(?![/\\\\])${LETTER}+)`;
const SHAPES = [
  `\\[${LABEL}\\]`,
  `\\(${LABEL}\\)`,
  `\\{${LABEL}\\}`,
  `\\(\\[${LABEL}\\]\\)`,
  `\\(\\(${LABEL}\\)\\)`,
  `\\[\\(${LABEL}\\)\\]`,
].join("|");
/** A dash right behind a bare name would be taken for a part of it. */
const NODE = `\\w+(?:${SHAPES}|(?=[\\s;]|$))`;
const ARROW = `(?:(?:-->|---|-\\.->|==>)(?:\\|${LABEL}\\|)?|-- [^">|-]+ -->)`;

const HEAD = /^(?:graph|flowchart)\s+(?:TB|TD|BT|RL|LR)$/i;
const LINE = new RegExp(`^(?:${NODE}(?:\\s*${ARROW}\\s*${NODE})*;?|style \\w+ \\S+)$`);
const NAMES = new RegExp(`(\\w+)(${SHAPES})?`, "g");

export function isSimpleFlowchart(code: string): boolean {
  const lines = code.split("\n").map((line) => line.trim());
  const [head = "", ...steps] = lines.filter(Boolean);
  return HEAD.test(head) && steps.every((line) => LINE.test(line)) && !changesLabels(steps.join("\n"));
}

/** It would keep what it has read first, also a bare name. */
function changesLabels(steps: string): boolean {
  const known = new Map<string, string | undefined>();
  for (const [, name = "", label] of steps.matchAll(NAMES)) {
    if (label && known.has(name) && known.get(name) !== label) return true;
    if (!known.has(name)) known.set(name, label);
  }
  return false;
}
