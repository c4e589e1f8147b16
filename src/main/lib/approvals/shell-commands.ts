// Splits a shell line into the commands that it runs, including those inside "$(…)" and backquotes. Quoted text stays
// one word, a substitution is replaced by "$", and the text of a here-document is skipped. It knows only as much of the
// shell's grammar as is needed to find the programs and their arguments.

/** The beginning of a here-document, with the line that ends it. "<<<" isn't one: its text is in the same line. */
const HERE_DOCUMENT = /<<(?:<|-?[ \t]*(?:(["'])(.*?)\1|\\(\w+)|([A-Za-z_]\w*)))/y;

interface HereDocument {
  lastLine: string;
  /** The document is quoted, so nothing in it is executed. */
  isQuoted: boolean;
}

export function splitShellCommands(line: string): string[][] {
  const commands: string[][] = [];
  let announced: HereDocument[] = [];
  /**
   * Set when a document has no end. No others are looked for then: that would take long, and the rest may well be
   * commands.
   */
  let isLost = false;
  /** Between "((" and "))", where "<<" shifts bits. */
  let isArithmetic = false;
  let at = 0;

  const readCommands = (closer?: string) => {
    let words: string[] = [];
    let word: string | undefined;
    const add = (text: string) => {
      word = (word ?? "") + text;
    };
    const endWord = () => {
      if (word !== undefined) words.push(word);
      word = undefined;
    };
    const endCommand = () => {
      endWord();
      if (words.length > 0) commands.push(words);
      words = [];
    };
    for (; at < line.length && line[at] !== closer; at++) {
      const char = line[at]!;
      if (char === "\\") {
        at += 1;
        // A backslash at the end of a line continues the command in the next one.
        if (line[at] !== "\n") add(line[at] ?? "");
      } else if (char === "#" && word === undefined) skipComment(closer);
      else if (char === "'") add(readUntilQuote());
      else if (char === '"') add(readDoubleQuoted());
      else if (line.startsWith("()", at)) {
        // What follows is the body of a function.
        at += 1;
        endCommand();
      } else if (char === "(") readNested(char);
      else if (char === "`") {
        add("$");
        readNested(char);
      } else if (line.startsWith("<<", at) && !isArithmetic) announceHereDocument();
      else if ("\n;&|)".includes(char)) {
        endCommand();
        if (char === "\n") passHereDocuments();
      } else if (/\s/.test(char)) endWord();
      else add(char);
    }
    endCommand();
  };

  /** Skips a comment up to the end of the line. A backquote ends it as well, but ")" doesn't. */
  const skipComment = (closer: string | undefined) => {
    const isEnd = (char: string | undefined) =>
      char === undefined || char === "\n" || (char === "`" && closer === char);
    while (!isEnd(line[at + 1])) at += 1;
  };

  const readNested = (opener: string) => {
    const wasArithmetic = isArithmetic;
    const groupsNumbers = wasArithmetic && opener === "(" && line[at - 1] !== "$";
    isArithmetic = line.startsWith("((", at) || groupsNumbers;
    at += 1;
    readCommands(opener === "(" ? ")" : opener);
    isArithmetic = wasArithmetic;
  };

  const readUntilQuote = () => {
    const start = at + 1;
    const end = line.indexOf("'", start);
    at = end < 0 ? line.length : end;
    return line.slice(start, at);
  };

  const readDoubleQuoted = () => {
    at += 1;
    return readExpanded(() => line[at] === '"');
  };

  /** Reads text in which only substitutions have a special meaning. */
  const readExpanded = (isEnd: () => boolean) => {
    let text = "";
    for (; at < line.length && !isEnd(); at++) {
      if (line[at] === "\\") text += line[++at] ?? "";
      else if (line[at] === "`" || line.startsWith("$(", at)) {
        text += "$";
        if (line[at] === "$") at += 1;
        readNested(line[at]!);
      } else text += line[at];
    }
    return text;
  };

  const announceHereDocument = () => {
    HERE_DOCUMENT.lastIndex = at;
    const [mark = "<<", , quoted, escaped, plain] = HERE_DOCUMENT.exec(line) ?? [];
    at += mark.length - 1;
    const lastLine = quoted ?? escaped ?? plain;
    if (lastLine !== undefined && !isLost) announced.push({ lastLine, isQuoted: plain === undefined });
  };

  /** Skips the here-documents, which begin after the line that has announced them. */
  const passHereDocuments = () => {
    const documents = announced;
    announced = [];
    for (const { lastLine, isQuoted } of documents) {
      const end = findLine(line, at + 1, lastLine);
      if (end === undefined) {
        isLost = true;
        return;
      }
      if (!isQuoted) readExpanded(() => at >= end);
      at = end + line.slice(end).search(/\n|$/);
    }
  };

  readCommands();
  return commands;
}

/** The position of the first line with this text. Tabs at its beginning are ignored. */
function findLine(text: string, from: number, wanted: string): number | undefined {
  for (let start = from; start <= text.length; ) {
    const next = text.indexOf("\n", start);
    const end = next < 0 ? text.length : next;
    if (text.slice(start, end).replace(/^\t+/, "") === wanted) return start;
    start = end + 1;
  }
  return undefined;
}
