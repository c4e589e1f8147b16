// Parses JSON that people write by hand. Errors are sentences with a line number, and the lines of all values are
// known.

export interface PlacedJson {
  value: unknown;
  /** The line on which a value begins. If it is missing, the line of the object that should contain it. */
  lineOf(path: readonly PropertyKey[]): number;
}

/** A text, a word or a number. All other characters are read one by one. */
const TOKEN = /\s*("(?:[^"\\\n]|\\.)*"|[-+\w.]+|\S|$)/y;
/** Doesn't repeat the text, since it may be a key. */
const UNQUOTED = "这里的文字要放在英文双引号里";
const CHINESE_SIGN = /[，：；“”‘’｛｝【】]/;

export function readPlacedJson(text: string): PlacedJson {
  const lines = new Map<string, number>();
  let token = "";
  let start = 0;
  let end = 0;
  let previousEnd = 0;

  const next = () => {
    previousEnd = TOKEN.lastIndex = end;
    token = TOKEN.exec(text)![1]!;
    end = TOKEN.lastIndex;
    start = end - token.length;
  };
  const lineAt = (offset: number) => text.slice(0, offset).split("\n").length;
  const fail = (advice: string, offset = start): never => {
    throw new Error(`第 ${lineAt(offset)} 行：${advice}`);
  };
  /** `otherwise` is the error for a character that is valid in JSON, but not at this place. */
  const refuse = (otherwise: string, offset?: number): never => {
    if (token === "") return fail("内容没有写完，可能少了 } 或 ]", previousEnd);
    if (CHINESE_SIGN.test(token)) return fail(`${token} 是中文标点，请换成英文的`);
    if (token === "'") return fail("要用英文双引号，不用单引号");
    if (token === '"') return fail("引号没有成对");
    if (token === "/" || token === "#") return fail("这里不能写注释，请删掉");
    return fail(otherwise, offset);
  };

  const readValue = (path: string): unknown => {
    lines.set(path, lineAt(start));
    if (token === "{") return Object.fromEntries(readMembers(path, "}"));
    if (token === "[") return readMembers(path, "]").map(([, value]) => value);
    try {
      const value = JSON.parse(token);
      next();
      return value;
    } catch {
      if (token.startsWith('"')) return fail("引号里的反斜杠要写两个，也不能有制表符");
      return refuse(/^[-+\w]/.test(token) ? UNQUOTED : "这里少了内容");
    }
  };
  const readMembers = (path: string, closing: string): [string, unknown][] => {
    const members: [string, unknown][] = [];
    next();
    while (token !== closing) {
      const name = closing === "]" ? String(members.length) : readName();
      members.push([name, readValue(`${path}/${name}`)]);
      if (token === closing) break;
      const place = lineAt(start) === lineAt(previousEnd) ? "中间" : "末尾";
      if (token !== ",") refuse(`这一行${place}少了逗号，或者少了 ${closing}`, previousEnd);
      next();
      if (token === closing) fail(`${closing} 前面多了一个逗号`, previousEnd);
    }
    next();
    return members;
  };
  const readName = (): string => {
    const name = token;
    if (!/^".*"$/.test(name)) refuse(UNQUOTED);
    next();
    if (token !== ":") refuse(`${name} 后面少了冒号`);
    next();
    return JSON.parse(name);
  };

  next();
  const value = readValue("");
  if (token !== "") refuse("这里多了内容，可能是前面多了 } 或 ]");
  return {
    value,
    lineOf(path) {
      let place = path.map((name) => `/${String(name)}`).join("");
      while (!lines.has(place)) place = place.slice(0, place.lastIndexOf("/"));
      return lines.get(place)!;
    },
  };
}
