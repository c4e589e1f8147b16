// A diagram's source may come from anywhere, and its picture becomes part of the page. So everything is removed that
// could run, lead to another page or load something: scripts, links, and outside pictures, fonts and styles.

const INSIDE = /url\(\s*["']?#/gi;
const LEADS_OUT = /url\(|src\(|image\(|image-set\(|@import|\\/i;

const leadsOut = (text: string) => LEADS_OUT.test(text.replace(INSIDE, ""));

export async function cleanDiagramSvg(markup: string): Promise<string> {
  const { default: purify } = await import("dompurify");
  const svg = purify.sanitize(markup, {
    USE_PROFILES: { svg: true },
    FORBID_TAGS: ["a", "image", "feimage"],
    FORBID_ATTR: ["href", "xlink:href"],
    RETURN_DOM_FRAGMENT: true,
  });
  if (!svg) throw new Error("图表无法显示");
  for (const element of svg.querySelectorAll("*")) {
    if (element.tagName.toLowerCase() === "style") element.textContent = cleanStyles(element.textContent ?? "");
    for (const { name, value } of Array.from(element.attributes)) {
      if (leadsOut(value)) element.removeAttribute(name);
    }
  }
  const holder = document.createElement("div");
  holder.append(svg);
  return holder.innerHTML;
}

/** Returns the rules as the browser has parsed them. */
function cleanStyles(css: string): string {
  const sheet = new CSSStyleSheet();
  // Such a style sheet ignores imports anyway, but the browser would log a warning.
  sheet.replaceSync(css.replace(/@import[^;]*;/gi, ""));
  return Array.from(sheet.cssRules, ({ cssText }) => cssText)
    .filter((rule) => !leadsOut(rule))
    .join("\n");
}
