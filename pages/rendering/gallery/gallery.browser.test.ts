import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { startTestPages, type TestPages } from "../../shell/test-pages.ts";

declare global {
  var sampleFiles: Map<string, string>;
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
  const asked: string[] = [];
  const own = new URL(page.url()).origin;
  page.on("request", (request) => asked.push(request.url()));
  page.on("popup", (popup) => asked.push(`popup ${popup.url()}`));
  await page.getByLabel("试一段文字").fill(HOSTILE);
  await page.locator(".diagram").first().waitFor();
  await page.waitForTimeout(1500);
  for (const link of await page.locator(".markdown a").all()) {
    await link.click();
    await link.click({ button: "middle" });
  }
  const foreign = asked.filter((url) => !url.startsWith(own) && !url.startsWith("data:"));
  expect([...new Set(foreign)]).toEqual(["https://pictures.example/web.png"]);
  expect(await page.evaluate(() => "ran" in window)).toBe(false);
  expect(page.context().pages()).toHaveLength(1);
});
