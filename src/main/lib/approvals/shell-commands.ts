// Splits a shell line into the commands that it runs, including those inside "$(…)" and backquotes. Quoted text stays
// one word, a substitution is replaced by "$", and the text of a here-document is skipped. A file that the line writes
// becomes a command of its own, such as `> a.txt`. It knows only as much of the shell's grammar as is needed to find the
// programs and their arguments.

/** The beginning of a here-document, with the line that ends it. "<<<" isn't one: its text is in the same line. */
const HERE_DOCUMENT = /<<(?:<|-?[ \t]*(?:(["'])(.*?)\1|\\(\w+)|([A-Za-z_]\w*)))/y;

/** A redirection, with all that belongs to its sign. */
const REDIRECTION = /&?>(?:>|\||&)?|<>|<&?/y;
/** Writes no file: the null device, the terminal, or another descriptor. */
const NO_FILE = /^(?:\/dev\/(?:null|stdout|stderr|tty|fd\/\d+)|[\d-]+)$/;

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
    /** The sign of a redirection whose file comes next. */
    let redirection: string | undefined;
    const add = (text: string) => {
      word = (word ?? "") + text;
    };
    const endWord = () => {
      if (word === undefined) return;
      if (!redirection) words.push(word);
      else if (redirection.includes(">") && !isDescriptor(redirection, word)) commands.push([">", word]);
      redirection = undefined;
      word = undefined;
    };
    const endCommand = () => {
      endWord();
      // The names in a calculation aren't programs, unless there are two without a sign between them.
      if (words.length > 0 && (!isArithmetic || /\w \w/.test(words.join(" ")))) commands.push(words);
      words = [];
      redirection = undefined;
    };
    /** Between "[[" and "]]", where signs compare and combine. */
    const isTest = () => words.includes("[[") && !words.includes("]]");
    /** Skips the sign, and the number of the descriptor before it. */
    const readRedirection = (sign: string) => {
      if (/^\d+$/.test(word ?? "")) word = undefined;
      endWord();
      redirection = sign;
      at += sign.length - 1;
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
      else if ("<>&|()".includes(char) && isTest() && line[at - 1] !== "$") add(char);
      else if (line.startsWith("()", at)) {
        // What follows is the body of a function.
        at += 1;
        endCommand();
      } else if (char === "(") readNested(char);
      else if (char === "`") {
        add("$");
        readNested(char);
      } else if (line.startsWith("<<", at) && !isArithmetic) announceHereDocument();
      else if ("<>&".includes(char) && !isArithmetic && signAt(line, at)) {
        const sign = signAt(line, at)!;
        // "<(…)" and ">(…)" stand for a command's output or input.
        if (line[at + sign.length] === "(") {
          add("$");
          at += sign.length;
          readNested("(");
        } else readRedirection(sign);
      } else if (char === ")" && words[0] !== "case") {
        // What came before is a pattern of "case".
        words = [];
        word = undefined;
      } else if ("\n;&|)".includes(char)) {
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

function signAt(line: string, at: number): string | undefined {
  REDIRECTION.lastIndex = at;
  return REDIRECTION.exec(line)?.[0];
}

/** Digits are a file, unless "&" comes before them. */
function isDescriptor(sign: string, target: string): boolean {
  return NO_FILE.test(target) && (sign.endsWith("&") || target.startsWith("/"));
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
