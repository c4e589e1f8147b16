import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { startTestPages, type TestPages } from "../../shell/test-pages.ts";

declare global {
  var writeSampleFile: (path: string, text: string) => void;
}

let pages: TestPages;
let page: Page;
beforeAll(async () => {
  pages = await startTestPages([], "rendering/gallery/index.html");
});
afterAll(() => pages.close());
afterEach(() => page.context().close());

async function open(query: string): Promise<void> {
  page = await pages.open(`?${query}`);
  await page.locator("[data-gallery], [role=log]").first().waitFor();
}

const tryText = async (text: string) => {
  await open("section=try");
  await page.getByLabel("试一段文字").fill(text);
};
const eventually = <Value>(read: () => Promise<Value>) => expect.poll(read, { timeout: 20_000 });
/** What the page asked of the core, one kind of request. */
const asked = (member: string) =>
  page.evaluate(
    (name) => fakeCore.requests.filter((request) => request.member === name).map(({ args }) => args),
    member,
  );

const HOSTILE = `<script>window.ran = 1</script><img src="https://evil.example/html.png" onerror="window.ran = 1">

[a](javascript:window.ran=1) [b](data:text/html,<script>1</script>) [c](//evil.example/x) [d](file:///etc/passwd)

![x](data:image/svg+xml,<svg onload="window.ran=1"/>) ![web](https://pictures.example/web.png)

$\\href{https://evil.example/tex}{x} \\includegraphics{https://evil.example/tex.png} \\htmlStyle{background:url(https://evil.example)}{x}$

\`\`\`mermaid
graph TD
  A["<img src=https://evil.example/a.png onerror=window.ran=1>"] --> B
  click A href "https://evil.example/click"
  click B call alert("x")
  classDef bad fill:#f00,background:u\\72l(https://evil.example/css.png),cursor:url(https://evil.example/css2.png)
  class A bad
\`\`\`

\`\`\`mermaid
%%{init: {"securityLevel": "loose", "themeCSS": "* { background: url(https://evil.example/theme.png) } @import 'https://evil.example/x.css';", "fontFamily": "x; background: url(https://evil.example/font.png)"}}%%
pie title <img src=https://evil.example/pie.png onerror=window.ran=1>
  "a<script>window.ran=1</script>" : 3
\`\`\`

\`\`\`mermaid
flowchart TD
  A@{ img: "https://evil.example/shape.png", label: "x", w: 60, h: 60 } --> B@{ icon: "fa:x" }
\`\`\`
`;

it("shows a hostile message without running, following or loading anything but its web picture", async () => {
  await open("section=try");
  const requests: string[] = [];
  const own = new URL(page.url()).origin;
  page.on("request", (request) => requests.push(request.url()));
  page.on("popup", (popup) => requests.push(`popup ${popup.url()}`));
  await page.getByLabel("试一段文字").fill(HOSTILE);
  await page.locator(".diagram").first().waitFor();
  await page.waitForTimeout(1500);
  for (const link of await page.locator(".markdown a").all()) {
    await link.click();
    await link.click({ button: "middle" });
  }
  const foreign = requests.filter((url) => !url.startsWith(own) && !url.startsWith("data:"));
  expect([...new Set(foreign)]).toEqual(["https://pictures.example/web.png"]);
  expect(await page.evaluate(() => "ran" in window)).toBe(false);
  expect(page.context().pages()).toHaveLength(1);
});

it("shows a block that can't be drawn as text, and the others", async () => {
  await open("section=try");
  await page.evaluate(() => {
    crypto.randomUUID = () => {
      throw new Error("This block fails");
    };
  });
  await page.getByLabel("试一段文字").fill("**前**\n\n```js\nlet a;\n```\n\n**后**");
  await page.locator("strong", { hasText: "后" }).waitFor();
  expect(await page.locator(".markdown").innerText()).toBe("前\n\n```js\nlet a;\n```\n\n后");
});

it("makes nothing anew while a reply grows and when it ends, and shows it just as a stored one", async () => {
  await open("turns=2");
  const blocks = page.locator(".markdown").last().locator("> *");
  const playing = page.evaluate(() => playReply(8));
  await blocks.nth(6).waitFor();
  const first = await blocks.evaluateAll((elements) => elements.slice(0, 5).map((element) => element.isConnected));
  const kept = await blocks.evaluateAll((elements) => {
    Object.assign(globalThis, { early: elements.slice(0, 5) });
    return elements.length;
  });
  expect(first).toHaveLength(5);
  expect(kept).toBeGreaterThan(5);
  await playing;
  await page.locator(".diagram").nth(1).waitFor();
  const isSame = await page.evaluate(() => {
    const { early } = globalThis as unknown as { early: Element[] };
    return early.every((element) => element.isConnected);
  });
  expect(isSame).toBe(true);
});

it("copies code, the source of a diagram and a whole message exactly", async () => {
  await tryText('```sh\necho "$&"  \n\n```\n\n```mermaid\ngraph TD\n  A --> B\n```');
  await page.locator(".diagram").waitFor();
  for (const button of await page.getByRole("button", { name: "复制" }).all()) await button.click();
  expect(await asked("writeClipboardText")).toEqual([['echo "$&"  \n'], ["graph TD\n  A --> B"]]);
  await page.context().close();
  await open("section=run");
  await page.getByRole("button", { name: "复制" }).first().click();
  expect(await asked("writeClipboardText")).toEqual([["我先把清单写下来。"]]);
});

it("opens the files that a message names, also one that is written only later", async () => {
  await tryText("[报告](<docs/季度 报告 #1.md>) ![照片](images/新.svg) [脚本](run.sh)");
  await page.getByRole("button", { name: "季度 报告 #1.md" }).click();
  await eventually(async () => (await asked("openFile"))[0]?.[0]).toBe("/home/velmora/春季发布/docs/季度 报告 #1.md");

  await page.getByRole("button", { name: "run.sh" }).click();
  await page.getByText("未找到文件：run.sh").waitFor();
  await page.locator("[data-missing]", { hasText: "新.svg" }).waitFor();
  await page.evaluate(() => {
    writeSampleFile("run.sh", "exit");
    writeSampleFile("images/新.svg", "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>");
  });
  await page.getByRole("img", { name: "照片" }).waitFor();
  await page.locator("button:not([data-missing])", { hasText: "run.sh" }).click();
  await eventually(() => asked("showItemInFolder")).toEqual([["/home/velmora/春季发布/run.sh"]]);
  expect(await asked("openFile")).toHaveLength(1);
});

it("opens a tool's row by keyboard, and its file without the row", async () => {
  await open("section=run");
  const row = page.getByRole("button", { name: "写入 plan.ts" });
  await row.focus();
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await eventually(() => asked("openFile")).toHaveLength(1);
  expect(await row.getAttribute("aria-expanded")).toBe("false");
  await row.focus();
  await page.keyboard.press("Enter");
  await page.getByText("findStep").first().waitFor();
});

it("numbers diffs and excerpts as the file does", async () => {
  await open("section=results");
  const numbers = async (result: string) => {
    const view = page.locator(`[data-result="${result}"]`);
    await view.locator("[data-column-number]").first().waitFor();
    return view.locator("[data-column-number]").evaluateAll((cells) => cells.map((cell) => cell.textContent));
  };
  await eventually(() => numbers("MultiEdit 几处修改")).toEqual(["10", "10", "15", "15"]);
});

describe("the rail beside a long conversation", () => {
  it("leads to a question, finds one, and gives Escape to nobody else", async () => {
    await open("turns=30");
    const seen = (id: string) =>
      page.locator(`[data-message-id="${id}"]`).evaluate((element) => {
        const { top } = element.getBoundingClientRect();
        return top > 0 && top < innerHeight;
      });
    await page.locator('[data-minimap-target="turn-0"]').click();
    await eventually(() => seen("turn-0")).toBe(true);

    await page.evaluate(() => addEventListener("keydown", ({ key }) => Object.assign(globalThis, { heard: key })));
    await page.keyboard.press("Tab");
    await page.getByRole("button", { name: "搜索当前会话问题" }).click();
    await page.getByLabel("搜索当前会话消息").fill("第 17 个");
    await page.keyboard.press("Escape");
    await page.getByRole("region", { name: "消息导航预览" }).waitFor({ state: "detached" });
    expect(await page.evaluate(() => (globalThis as unknown as { heard: string }).heard)).not.toBe("Escape");

    await page.locator('[data-minimap-target="turn-0"]').focus();
    await page.getByRole("button", { name: "搜索当前会话问题" }).click();
    await page.getByLabel("搜索当前会话消息").fill("第 17 个");
    await page.getByRole("button", { name: /跳转消息/ }).click();
    await eventually(() => seen("turn-16")).toBe(true);
  });
});
