// Runs before the first test process.
import { join } from "node:path";
import { prepareThreads } from "../scripts/start/threads.ts";

export const setup = () => prepareThreads(join(import.meta.dirname, ".."));
