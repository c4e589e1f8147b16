// `npx node scripts/draw-mascot.ts` turns the drawings of Quibby into the pictures that the pages show. Both are committed.
import { glob } from "node:fs/promises";
import { join } from "node:path";
import sharp from "sharp";

for await (const drawing of glob(join(import.meta.dirname, "../pages/**/quibby-*.svg"))) {
  await sharp(drawing).webp({ quality: 90 }).toFile(drawing.replace(/svg$/, "webp"));
}
