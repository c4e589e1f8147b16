// Uses a lesson as a learner would: every slider to both its ends, every step, every answer.
import { type OpenPage, offlineFaults } from "../shared/browser.ts";

const TRY_OUT = `(async () => {
  const faults = new Set();
  const all = (selector, root = document) => [...root.querySelectorAll(selector)];
  const settle = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  const shown = () => document.body.innerHTML + all("canvas").map((canvas) => canvas.toDataURL());

  for (const slider of all("input[type=range]")) {
    const start = slider.value;
    const sights = new Set();
    for (const value of [slider.min || 0, slider.max || 100, start]) {
      slider.value = value;
      slider.dispatchEvent(new Event("input", { bubbles: true }));
      await settle();
      if (/\\b(NaN|undefined)\\b/.test(document.body.innerText)) faults.add("滑块 " + slider.name + " 为 " + value + " 时，页面上出现了 NaN 或 undefined");
      sights.add(shown().replace(/<output class="value">.*?<\\/output>/g, ""));
    }
    if (sights.size === 1) faults.add("滑块 " + slider.name + " 没有改变任何东西");
  }
  for (const [index, question] of all(".question").entries()) {
    const answers = all("button[data-answer]", question);
    if (!answers.some((answer) => answer.dataset.answer === "right")) faults.add("第 " + (index + 1) + " 题没有正确答案");
    if (answers.some((answer) => !answer.nextElementSibling?.matches(".why"))) faults.add("第 " + (index + 1) + " 题有选项缺少解释（.why）");
  }
  for (const button of all("button")) button.click();
  await settle();
  const raw = /\\\\[([]|\\$[^$\\n]*[\\\\^_][^$\\n]*\\$/.exec(all("p,li,h1,h2,h3,td,button,label").filter((part) => !part.querySelector("code")).map((part) => part.innerText).join("\\n"));
  if (raw) faults.add("有没排版的公式：" + raw[0] + "。写成 \\\\( … \\\\) 后再 build");
  if (document.documentElement.scrollWidth > innerWidth) faults.add("内容比窗口宽，需要左右滚动");
  return [...faults];
})()`;

/** A sentence for each fault. */
export async function tryLesson(page: OpenPage): Promise<string[]> {
  const faults = await page.evaluate<string[]>(TRY_OUT);
  return [...offlineFaults(page), ...faults];
}
