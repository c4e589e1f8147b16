// What the personal edition pays for the team edition's records. `check-imports.ts` keeps them out of the core's start.
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { preparePages } from "../start/pages.ts";
import type { Measurement } from "./parts/figures.ts";

const ROOT = join(import.meta.dirname, "../..");
const PAGES = join(ROOT, "dist/pages");

const measure: Measurement = async () => {
  await preparePages(ROOT);
  const read = (name: string) => readFileSync(join(PAGES, name), "utf8");
  const scripts = readdirSync(PAGES, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".js"));
  const holding = (text: string) => scripts.filter((name) => read(name).includes(text)).join(", ") || "none";
  const bridge = read("bridge.js");
  return {
    "bridge.js": `${Buffer.byteLength(bridge)} bytes, ${bridge.includes("ZodError") ? "with" : "without"} Zod`,
    "scripts with the record of a task": holding("reviewer_project_membership_id"),
    "scripts with other team records": holding("temporary_password"),
    "scripts with a landscape": holding("M0 0h64v64H0z"),
  };
};

export default measure;
