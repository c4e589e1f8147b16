// `npm run skills`.
import { join } from "node:path";
import { buildSkills } from "./start/build-skills.ts";

await buildSkills(join(import.meta.dirname, ".."));
