// The whole text of a presentation, with the number of each slide.
import { openDeck } from "./deck.ts";
import { asideLines, commonTexts, isHidden, slideLines } from "./reader.ts";

export function slidesText(bytes: Uint8Array): string {
  const deck = openDeck(bytes, "read");
  const slides = deck.slides.map((slide, index) => {
    const head = `=== 第 ${index + 1} 页${isHidden(deck, slide) ? "（隐藏）" : ""} ===`;
    return [head, ...slideLines(deck, slide), ...asideLines(deck, slide)].join("\n");
  });
  const common = commonTexts(deck);
  return [...slides, ...(common.length > 0 ? [`每页都有：${common.join("；")}`] : [])].join("\n\n");
}
