// The font size for longer texts on all pages.
import type { MarkdownFontSize } from "@velmora/shared/types/settings.ts";

export const MARKDOWN_FONT_SIZES: readonly { value: MarkdownFontSize; label: string; pixels: number }[] = [
  { value: "small", label: "紧凑阅读", pixels: 13 },
  { value: "medium", label: "舒适阅读", pixels: 15 },
  { value: "large", label: "放大阅读", pixels: 17 },
];

export function applyMarkdownFontSize(size: MarkdownFontSize): void {
  const { pixels } = MARKDOWN_FONT_SIZES.find(({ value }) => value === size)!;
  document.documentElement.style.setProperty("--md-preview-font-size", `${pixels}px`);
}
