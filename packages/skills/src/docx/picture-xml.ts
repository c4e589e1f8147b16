// A picture in the line of a Word paragraph.
import { create, type Element } from "@velmora/documents/xml.ts";

export interface PlacedPicture {
  /** The id under which the document refers to the picture's file. */
  id: string;
  /** In units of 1/914,400 inch. */
  width: number;
  height: number;
  turn: number;
  description: string;
  number: number;
}

export function pictureXml(near: Element, { id, width, height, turn, description, number }: PlacedPicture): Element {
  const make = create.bind(null, near);
  const size = { cx: Math.round(width), cy: Math.round(height) };
  const name = `图片 ${number}`;
  const picture = make(
    "pic:pic",
    {},
    make("pic:nvPicPr", {}, make("pic:cNvPr", { id: number, name }), make("pic:cNvPicPr")),
    make("pic:blipFill", {}, make("a:blip", { "r:embed": id }), make("a:stretch", {}, make("a:fillRect"))),
    make(
      "pic:spPr",
      {},
      make("a:xfrm", turn ? { rot: turn * 60_000 } : {}, make("a:off", { x: 0, y: 0 }), make("a:ext", size)),
      make("a:prstGeom", { prst: "rect" }, make("a:avLst")),
    ),
  );
  const graphic = make("a:graphic", {}, make("a:graphicData", { uri: picture.namespaceURI! }, picture));
  const inline = make(
    "wp:inline",
    { distT: 0, distB: 0, distL: 0, distR: 0 },
    make("wp:extent", size),
    make("wp:docPr", { id: number, name, descr: description }),
    graphic,
  );
  return make("w:r", {}, make("w:drawing", {}, inline));
}
