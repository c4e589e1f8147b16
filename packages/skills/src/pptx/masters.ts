// The layouts that all slides of a new deck are made from.
import type PptxGenJS from "pptxgenjs";
import type { DeckStyle, Layout, TextPlace } from "./style.ts";

export function defineMasters(deck: PptxGenJS, title: string, { cover, section, page, colors }: DeckStyle): void {
  const define = (name: string, layout: Layout, places: Record<string, TextPlace>) => {
    const isPage = layout === page;
    deck.defineSlideMaster({
      title: name,
      background: { color: layout.background },
      ...(isPage && { slideNumber: { ...page.number } }),
      objects: [
        // In layouts of this library, only texts can have another shape than a rectangle.
        ...layout.ornaments.map(({ color, shape = "rect", ...box }) => ({
          text: {
            text: "",
            options: { ...box, shape, fill: { color }, ...(shape === "roundRect" && { rectRadius: 0.2 }) },
          },
        })),
        ...(isPage ? [{ text: { text: title, options: { ...page.footer, margin: 4 } } }] : []),
        ...Object.entries({ title: layout.title, ...places }).map(([role, place]) => placeholder(role, place)),
      ],
    });
  };
  define("封面", cover, { subtitle: cover.subtitle, details: cover.details });
  define("章节", section, { subtitle: section.subtitle });
  define("正文", page, { body: { ...page.body, fontSize: 20, color: colors.ink } });
  define("图表", page, {});
}

function placeholder(name: string, place: TextPlace) {
  const type = name === "title" ? "title" : "body";
  const options: PptxGenJS.PlaceholderProps = { name, type, align: "left", valign: "top", margin: 4, ...place };
  return { placeholder: { options, text: "" } };
}
