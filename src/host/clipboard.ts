// The system's clipboard. Without a screen, or in a test, a page's clipboard is used.
import type { BrowserAccess, PageAccess } from "./browser/access.ts";
import type { Clipboard, ClipboardContent } from "./host.ts";

/** Imported late, so that the program starts even if this native library can't be loaded. */
const library = () => import("@mariozechner/clipboard");

export const systemClipboard: Clipboard = {
  available: () => true,
  readText: async () => (await library()).getText(),
  writeText: async (text) => (await library()).setText(text),
  async readImage() {
    const { hasImage, getImageBinary } = await library();
    return hasImage() ? Uint8Array.from(await getImageBinary()) : null;
  },
  writeImage: async (png) => (await library()).setImageBinary([...png]),
  async snapshot() {
    const { hasText, getText, hasHtml, getHtml, hasRtf, getRtf } = await library();
    const plain = await textOrImage(hasText() ? await getText() : "", systemClipboard);
    if (plain) return plain;
    if (hasHtml()) return { form: "html", text: await getHtml() };
    return hasRtf() ? { form: "rtf", text: await getRtf() } : null;
  },
  async restore(content) {
    const { clear, setText, setHtml, setRtf } = await library();
    if (!content) return clear();
    if (content.form === "image") return systemClipboard.writeImage(content.png);
    return { text: setText, html: setHtml, rtf: setRtf }[content.form](content.text);
  },
};

export function createPageClipboard(browser: Pick<BrowserAccess, "page">): Clipboard {
  /** A page can only use the clipboard if it has the focus, so the focus is simulated for a moment. */
  async function run(expression: string): Promise<unknown> {
    const page = browser.page();
    if (!page) throw new Error("剪贴板不可用：没有打开的窗口。");
    await setFocus(page, true);
    try {
      return await page.run(expression);
    } finally {
      await setFocus(page, false);
    }
  }
  const clipboard: Clipboard = {
    available: () => browser.page() !== null,
    snapshot: async () => textOrImage(await clipboard.readText(), clipboard),
    restore: (content) =>
      content?.form === "image" ? clipboard.writeImage(content.png) : clipboard.writeText(content?.text ?? ""),
    readText: async () => String(await run("navigator.clipboard.readText()")),
    async writeText(text) {
      await run(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
    },
    async readImage() {
      const base64 = await run(`(async () => {
        const item = (await navigator.clipboard.read()).find(({ types }) => types.includes("image/png"));
        return item ? new Uint8Array(await (await item.getType("image/png")).arrayBuffer()).toBase64() : null;
      })()`);
      return base64 === null ? null : Buffer.from(base64 as string, "base64");
    },
    async writeImage(png) {
      const base64 = Buffer.from(png).toString("base64");
      await run(`navigator.clipboard.write([new ClipboardItem({
        "image/png": new Blob([Uint8Array.fromBase64("${base64}")], { type: "image/png" }),
      })])`);
    },
  };
  return clipboard;
}

async function textOrImage(text: string, clipboard: Clipboard): Promise<ClipboardContent | null> {
  if (text) return { form: "text", text };
  const png = await clipboard.readImage();
  return png && { form: "image", png };
}

async function setFocus(page: PageAccess, enabled: boolean): Promise<void> {
  await page.command?.("Emulation.setFocusEmulationEnabled", { enabled });
}
