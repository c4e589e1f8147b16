// Draws diagrams: with a fast renderer first, and with the complete one what that doesn't know. Both are loaded when needed.
import { cleanDiagramSvg } from "./clean-svg.ts";

const FULL_COLOURS = {
  light: {
    background: "#ffffff",
    mainBkg: "#f6f8fa",
    primaryColor: "#f6f8fa",
    primaryTextColor: "#1f2328",
    primaryBorderColor: "#b6bec7",
    lineColor: "#59636e",
    textColor: "#1f2328",
  },
  dark: {
    background: "#0d1117",
    mainBkg: "#161b22",
    primaryColor: "#161b22",
    primaryTextColor: "#e6edf3",
    primaryBorderColor: "#4b5563",
    lineColor: "#9198a1",
    textColor: "#e6edf3",
  },
};

/** The page's own, which is there on every computer. */
const FONT = "Noto Sans SC Variable";

export function isDarkPage(): boolean {
  return document.documentElement.classList.contains("dark");
}

/** Clean markup, ready to be shown in a shadow root of its own. */
export async function renderDiagramSvg(code: string): Promise<string> {
  const isDark = isDarkPage();
  try {
    const { renderMermaidSVG, THEMES } = await import("beautiful-mermaid");
    const markup = renderMermaidSVG(code, {
      ...THEMES[isDark ? "github-dark" : "github-light"],
      font: FONT,
      transparent: true,
    });
    // What it can't read, it may also leave out in silence.
    if (isValidDiagramSvg(markup) && /<text[\s>]/.test(markup)) return await cleanDiagramSvg(markup);
  } catch {
    // It knows only the common kinds of diagrams.
  }
  return cleanDiagramSvg(await renderWithFullRenderer(code, isDark));
}

let drawings = 0;

async function renderWithFullRenderer(code: string, isDark: boolean): Promise<string> {
  const { default: mermaid } = await import("mermaid");
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: "strict",
    suppressErrorRendering: true,
    theme: isDark ? "dark" : "default",
    themeVariables: { ...FULL_COLOURS[isDark ? "dark" : "light"], fontFamily: FONT },
  });
  const { svg } = await mermaid.render(`velmora-mermaid-${Date.now()}-${drawings++}`, code);
  if (!isValidDiagramSvg(svg)) throw new Error("图表无法绘制");
  return svg;
}

export function isValidDiagramSvg(markup: string): boolean {
  const hasBrokenNumber = /(?<![a-z])-?(?:NaN|Infinity)(?![a-z])/i.test(markup);
  const isErrorPicture = markup.includes('aria-roledescription="error"') || markup.includes('class="error-text"');
  return markup.includes("<svg") && !hasBrokenNumber && !isErrorPicture;
}
