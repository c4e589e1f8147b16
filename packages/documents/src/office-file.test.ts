import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { packedZipOf, wordParts } from "../../../src/main/lib/files/test-documents.ts";
import { OfficeFile } from "./office-file.ts";
import { NAMESPACES } from "./xml.ts";

const OPEN = "application/vnd.openxmlformats-officedocument.spreadsheetml";

function workbook(others: Record<string, string> = {}): OfficeFile {
  const parts = {
    "[Content_Types].xml": `<Types xmlns="${NAMESPACES.ct}"><Override PartName="/xl/workbook.xml" ContentType="${OPEN}.template.main+xml"/></Types>`,
    "_rels/.rels": `<Relationships xmlns="${NAMESPACES.rel}"><Relationship Id="a" Type="${NAMESPACES.r}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
    "xl/workbook.xml": `<workbook xmlns="${NAMESPACES.x}"/>`,
    ...others,
  };
  const entries = Object.entries(parts).map(([name, text]) => [name, strToU8(text)]);
  return new OfficeFile(zipSync(Object.fromEntries(entries)), "xlsx");
}

test("the declared type of a saved file matches its extension, and macros are kept", () => {
  const kindAs = (name: string, file = workbook()) => {
    file.fitName(name);
    return file.contentType(file.main);
  };
  expect(kindAs("/a/三月.XLSX")).toBe(`${OPEN}.sheet.main+xml`);
  expect(kindAs("三月.xlsm")).toBe("application/vnd.ms-excel.sheet.macroEnabled.main+xml");
  const withMacros = workbook({ "xl/vbaProject.bin": "" });
  expect(() => withMacros.fitName("三月.xlsx")).toThrow(
    "文件里有宏，叫 三月.xlsx 就打不开了。把输出文件名改成以 .xlsm 结尾",
  );
  expect(kindAs("三月.xlsm", withMacros)).toContain("macroEnabled");
});

test("a small file whose text takes more memory than there is is refused before it is read", () => {
  const file = new OfficeFile(packedZipOf(wordParts("<w:p/>".repeat(5_000_000))), "docx", "read");
  expect(() => file.xml(file.main)).toThrow("文件太大");
});
