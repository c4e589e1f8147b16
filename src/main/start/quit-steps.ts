// What is paused and stopped when the program quits, in this order.
import type { QuitSteps } from "./quit.ts";

export const QUIT_STEPS: QuitSteps = {
  suspend: [],
  cleanUp: [],
};
