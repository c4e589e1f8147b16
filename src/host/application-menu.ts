import type { ApplicationMenu } from "./host.ts";

/** The windows are a browser's, and so is the menu above them. */
export const applicationMenu: ApplicationMenu = {
  available: () => false,
  set() {
    throw new Error("This desktop lets no program set the menu of its windows.");
  },
};
