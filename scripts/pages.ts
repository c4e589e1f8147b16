// `npm run pages`.
import { join } from "node:path";
import { buildPages } from "./start/build-pages.ts";

await buildPages(join(import.meta.dirname, ".."));
