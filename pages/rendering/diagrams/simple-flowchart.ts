// The fast renderer leaves out everything that it doesn't know, such as Chinese ids, groups, notes and some arrows, and
// doesn't report it. So it only gets flowcharts in which it supports every character.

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
/** A dash directly after an id without a label would be read as a part of the id. */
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

/** The renderer keeps a node's first label, even if that is only its id, and would ignore later ones. */
function changesLabels(steps: string): boolean {
  const known = new Map<string, string | undefined>();
  for (const [, name = "", label] of steps.matchAll(NAMES)) {
    if (label && known.has(name) && known.get(name) !== label) return true;
    if (!known.has(name)) known.set(name, label);
  }
  return false;
}
