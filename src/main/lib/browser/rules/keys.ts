// The keys that the agent can press. All other input is text. There are no modifier keys, since each of their uses has a
// tool of its own.

const NAVIGATION_KEY_CODES = new Map(
  Object.entries({
    Enter: 13,
    Tab: 9,
    Escape: 27,
    ArrowUp: 38,
    ArrowDown: 40,
    ArrowLeft: 37,
    ArrowRight: 39,
    Backspace: 8,
    Delete: 46,
    Home: 36,
    End: 35,
    PageUp: 33,
    PageDown: 34,
    Space: 32,
  }),
);

export const MAX_BROWSER_TEXT_LENGTH = 10_000;

/** What a key writes. Forms are only sent, and buttons only pressed, if this is sent as well as the key. */
const KEY_TEXTS: Record<string, string> = { Enter: "\r", Space: " " };

const CHORD =
  /^(?:(?:control|ctrl|controlormeta|alt|option|shift|meta|command|cmd|win|super)\s*\+\s*)+(?:[^\s+]|[a-z]\w{2,}|f\d{1,2})$/i;

export type BrowserPressAction =
  | { kind: "key"; key: string; code: string; windowsVirtualKeyCode: number; text?: string }
  | { kind: "text"; text: string };

export function parseBrowserPressAction(input: string): BrowserPressAction {
  const windowsVirtualKeyCode = NAVIGATION_KEY_CODES.get(input);
  if (windowsVirtualKeyCode) {
    const key = input === "Space" ? " " : input;
    return { kind: "key", key, code: input, windowsVirtualKeyCode, text: KEY_TEXTS[input] };
  }
  if (CHORD.test(input)) {
    throw new Error(
      `不能按组合键 ${input}。替换或清空一个字段用 BrowserFill；读取文字用 BrowserExtract；其他功能请点击页面上的按钮或菜单。`,
    );
  }
  if (!input) throw new Error("BrowserPress 需要导航键或非空文本。");
  assertTextLength(input);
  if ([...input].some(isRefusedControl)) throw new Error("输入文本包含不支持的控制字符。");
  return { kind: "text", text: input };
}

export function assertTextLength(text: string): void {
  if (text.length > MAX_BROWSER_TEXT_LENGTH) throw new Error(`单次输入不能超过 ${MAX_BROWSER_TEXT_LENGTH} 个字符。`);
}

function isRefusedControl(character: string): boolean {
  return (character < " " && !"\t\n\r".includes(character)) || character === "\x7f";
}
