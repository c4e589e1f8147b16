// Splits a shell line into the commands that it runs, those inside "$(…)" and backquotes too. Quoted text stays one word.
// It knows as much of the shell's grammar as it takes to see which programs are started with which arguments.

export function splitShellCommands(line: string): string[][] {
  const commands: string[][] = [];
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
        // The command goes on in the next line.
        if (line[at] !== "\n") add(line[at] ?? "");
      } else if (char === "#" && word === undefined) skipComment(closer);
      else if (char === "'") add(readUntilQuote());
      else if (char === '"') add(readDoubleQuoted());
      else if (char === "(" || char === "`") readNested(char);
      else if ("\n;&|)".includes(char)) endCommand();
      else if (/\s/.test(char)) endWord();
      else add(char);
    }
    endCommand();
  };

  /** Up to the end of the line. Backquotes end it too, but ")" doesn't. */
  const skipComment = (closer: string | undefined) => {
    const isEnd = (char: string | undefined) =>
      char === undefined || char === "\n" || (char === "`" && closer === char);
    while (!isEnd(line[at + 1])) at += 1;
  };

  const readNested = (opener: string) => {
    at += 1;
    readCommands(opener === "(" ? ")" : opener);
  };

  const readUntilQuote = () => {
    const start = at + 1;
    const end = line.indexOf("'", start);
    at = end < 0 ? line.length : end;
    return line.slice(start, at);
  };

  const readDoubleQuoted = () => {
    let text = "";
    for (at++; at < line.length && line[at] !== '"'; at++) {
      if (line[at] === "\\") text += line[++at] ?? "";
      else if (line[at] === "`") readNested("`");
      else if (line.startsWith("$(", at)) {
        at += 1;
        readNested("(");
      } else text += line[at];
    }
    return text;
  };

  readCommands();
  return commands;
}
