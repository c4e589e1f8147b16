// The keys that the agent can press. All other input is text, and there are no modifier keys.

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
  }),
);

export const MAX_BROWSER_TEXT_LENGTH = 10_000;

export type BrowserPressAction =
  { kind: "key"; key: string; code: string; windowsVirtualKeyCode: number } | { kind: "text"; text: string };

export function parseBrowserPressAction(input: string): BrowserPressAction {
  const windowsVirtualKeyCode = NAVIGATION_KEY_CODES.get(input);
  if (windowsVirtualKeyCode) return { kind: "key", key: input, code: input, windowsVirtualKeyCode };
  if (input === "Space") return { kind: "text", text: " " };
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
