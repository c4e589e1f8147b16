import type { ApplicationMenu } from "./host.ts";

/** Does nothing: the windows belong to a browser, which has its own menu. */
export const applicationMenu: ApplicationMenu = {
  available: () => false,
  set() {
    throw new Error("This desktop lets no program set the menu of its windows.");
  },
};
