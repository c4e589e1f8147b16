// The styles of new Word documents.
import { type ILevelsOptions, type INumberingOptions, type IStylesOptions, LevelFormat } from "docx";
import { COLORS, FONTS } from "../shared/design.ts";
import type { DraftWords } from "../shared/draft-words.ts";

const font = { ascii: FONTS.latin, hAnsi: FONTS.latin, cs: FONTS.latin, eastAsia: FONTS.chinese };

/**
 * Includes the rule, because without it, some programs take the line height as exact and print lines over each other.
 */
const LINE = { line: 264, lineRule: "auto" } as const;

/** Sizes are in half points, distances in twentieths of a point. */
function heading(size: number, before: number, after: number, color: string = COLORS.accent) {
  return {
    run: { size, bold: true, color, font },
    paragraph: { spacing: { before, after, ...LINE }, keepNext: true, keepLines: true },
  };
}

export const TABLE_STYLE = "VelmoraTable";

/** The font size in tables, in half points. */
export const TABLE_SIZE = 19;

/** The style of tables, which people can also use for their own ones. */
export const tableStyles = (size: number, name: string) => `
<w:styles xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">
<w:style w:type="table" w:customStyle="1" w:styleId="${TABLE_STYLE}">
  <w:name w:val="${name}"/><w:uiPriority w:val="99"/><w:qFormat/>
  <w:pPr><w:spacing w:before="40" w:after="40" w:line="264" w:lineRule="auto"/></w:pPr>
  <w:rPr><w:sz w:val="${size}"/><w:szCs w:val="${size}"/></w:rPr>
  <w:tblPr>
    <w:tblBorders>
      <w:top w:val="single" w:sz="8" w:space="0" w:color="${COLORS.accent}"/>
      <w:bottom w:val="single" w:sz="8" w:space="0" w:color="${COLORS.accent}"/>
      <w:insideH w:val="single" w:sz="4" w:space="0" w:color="${COLORS.line}"/>
    </w:tblBorders>
    <w:tblCellMar><w:top w:w="50" w:type="dxa"/><w:left w:w="110" w:type="dxa"/><w:bottom w:w="50" w:type="dxa"/><w:right w:w="110" w:type="dxa"/></w:tblCellMar>
  </w:tblPr>
  <w:tblStylePr w:type="firstRow">
    <w:rPr><w:b/><w:color w:val="${COLORS.accent}"/></w:rPr>
    <w:tcPr><w:tcBorders><w:bottom w:val="single" w:sz="8" w:space="0" w:color="${COLORS.accent}"/></w:tcBorders><w:shd w:val="clear" w:color="auto" w:fill="${COLORS.soft}"/></w:tcPr>
  </w:tblStylePr>
</w:style>
</w:styles>`;

export const stylesNamed = (names: DraftWords["styles"]): IStylesOptions => ({
  default: {
    document: {
      run: { size: 21, font, color: COLORS.ink, language: { value: "en-US", eastAsia: "zh-CN" } },
      paragraph: { spacing: { after: 140, line: 288, lineRule: "auto" } },
    },
    title: {
      run: { size: 44, bold: true, color: COLORS.accent, font },
      paragraph: { alignment: "left", spacing: { after: 120, line: 288, lineRule: "auto" } },
    },
    heading1: heading(32, 420, 160),
    heading2: heading(26, 320, 120),
    heading3: heading(23, 240, 100, COLORS.ink),
    heading4: heading(21, 200, 80, COLORS.ink),
    heading5: heading(21, 160, 80, COLORS.muted),
    heading6: heading(21, 160, 80, COLORS.muted),
    hyperlink: { run: { color: "1A66B8", underline: { type: "single" } } },
    caption: {
      run: { size: 18, bold: false, italics: false, color: COLORS.muted },
      paragraph: { alignment: "center", spacing: { before: 60, after: 200, ...LINE } },
    },
    footnoteText: { run: { size: 17 }, paragraph: { spacing: { after: 40, line: 252, lineRule: "auto" } } },
  },
  paragraphStyles: [
    {
      id: "Subtitle",
      name: "Subtitle",
      basedOn: "Normal",
      next: "Normal",
      quickFormat: true,
      run: { size: 26, color: COLORS.muted },
      paragraph: { spacing: { after: 120 } },
    },
    {
      id: "Details",
      name: names.details,
      basedOn: "Normal",
      next: "Normal",
      run: { size: 19, color: COLORS.muted },
      paragraph: {
        spacing: { after: 360 },
        border: { bottom: { style: "single", size: 6, space: 10, color: COLORS.line } },
      },
    },
    {
      id: "ContentsTitle",
      name: "TOC Heading",
      basedOn: "Normal",
      next: "Normal",
      run: { size: 32, bold: true, color: COLORS.accent },
      paragraph: { spacing: { before: 240, after: 200 } },
    },
    ...[1, 2, 3].map((level) => ({
      id: `TOC${level}`,
      name: `toc ${level}`,
      basedOn: "Normal",
      next: "Normal",
      run: level === 1 ? { bold: true } : {},
      paragraph: { indent: { left: (level - 1) * 400 }, spacing: { after: 70 } },
    })),
    {
      id: "Quote",
      name: "Quote",
      basedOn: "Normal",
      quickFormat: true,
      run: { color: "4A5866" },
      paragraph: {
        indent: { left: 280, right: 160 },
        shading: { type: "clear", color: "auto", fill: "F5F7FA" },
        border: { left: { style: "single", size: 18, space: 10, color: COLORS.accent } },
      },
    },
    {
      id: "Code",
      name: names.code,
      basedOn: "Normal",
      quickFormat: true,
      run: { size: 18, font: { ...font, ascii: FONTS.code, hAnsi: FONTS.code } },
      paragraph: {
        spacing: { after: 0, ...LINE },
        indent: { left: 120, right: 120 },
        shading: { type: "clear", color: "auto", fill: "F3F5F8" },
      },
    },
    {
      id: "TableCaption",
      name: names.tableCaption,
      basedOn: "Caption",
      next: "Normal",
      paragraph: { spacing: { before: 200, after: 80 }, keepNext: true },
    },
  ],
});

const BULLETS = ["•", "–", "▪"];

function levels(describe: (level: number) => Pick<ILevelsOptions, "format" | "text">): ILevelsOptions[] {
  return Array.from({ length: 6 }, (_, level) => ({
    level,
    ...describe(level),
    alignment: "left",
    style: { paragraph: { indent: { left: 420 * (level + 1), hanging: 360 } }, run: { color: COLORS.accent } },
  }));
}

export const NUMBERING: INumberingOptions = {
  config: [
    { reference: "bullets", levels: levels((level) => ({ format: LevelFormat.BULLET, text: BULLETS[level % 3]! })) },
    // Letters within another list would make "f. B" of "6. B".
    { reference: "numbers", levels: levels((level) => ({ format: LevelFormat.DECIMAL, text: `%${level + 1}.` })) },
  ],
};
