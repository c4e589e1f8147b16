import { expect, test } from "vitest";
import { RowReader } from "./cells.ts";

test("texts that stand in their cells are read soon, wherever the sheet is parted", () => {
  const texts: (string | undefined)[] = [];
  const reader = new RowReader(
    (_, { cells }) => texts.push(...Array.from(cells.values(), ({ inline }) => inline)),
    true,
  );
  const row = `<row>${'<c t="inlineStr"><is><t>订单</t></is></c>'.repeat(100)}</row>`;
  const sheet = row.repeat(300);
  const started = performance.now();
  // Each part ends within a row.
  for (const part of sheet.split(/(?=<c )/)) reader.write(part);
  reader.close();
  expect(texts).toHaveLength(30_000);
  expect(new Set(texts)).toEqual(new Set(["<t>订单</t>"]));
  expect(performance.now() - started).toBeLessThan(8000);
});
