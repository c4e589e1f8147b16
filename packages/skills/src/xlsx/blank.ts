// An empty workbook, as a beginning for new ones.
import { NAMESPACES } from "@velmora/documents/xml.ts";
import { strToU8, zipSync } from "fflate";
import { FONTS } from "../shared/design.ts";

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const SHEETML = "application/vnd.openxmlformats-officedocument.spreadsheetml";

const PARTS: Record<string, string> = {
  "[Content_Types].xml": `<Types xmlns="${NAMESPACES.ct}"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="${SHEETML}.sheet.main+xml"/><Override PartName="/xl/styles.xml" ContentType="${SHEETML}.styles+xml"/></Types>`,
  "_rels/.rels": `<Relationships xmlns="${NAMESPACES.rel}"><Relationship Id="rId1" Type="${NAMESPACES.r}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
  "xl/workbook.xml": `<workbook xmlns="${NAMESPACES.x}" xmlns:r="${NAMESPACES.r}"><bookViews><workbookView xWindow="0" yWindow="0" windowWidth="28800" windowHeight="16000"/></bookViews><sheets/></workbook>`,
  "xl/_rels/workbook.xml.rels": `<Relationships xmlns="${NAMESPACES.rel}"><Relationship Id="rId1" Type="${NAMESPACES.r}/styles" Target="styles.xml"/></Relationships>`,
  "xl/styles.xml": `<styleSheet xmlns="${NAMESPACES.x}"><fonts count="1"><font><sz val="10"/><color rgb="FF25303B"/><name val="${FONTS.chinese}"/><family val="2"/><charset val="134"/></font></fonts><fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills><borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders><cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/></cellXfs><cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>`,
};

export function blankWorkbook(): Uint8Array {
  return zipSync(Object.fromEntries(Object.entries(PARTS).map(([name, xml]) => [name, strToU8(HEAD + xml)])));
}
