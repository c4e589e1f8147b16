import { useEffect, useState } from "react";
import { ROOT_ITEMS, type RootItem } from "./command-items.ts";

const WITHOUT_SPECIALISTS = ROOT_ITEMS.filter(({ id }) => id !== "agents");

/** Requested only once after the page was loaded. */
let specialistsAreOn: Promise<boolean> | undefined;

async function askForSpecialists(): Promise<boolean> {
  try {
    return (await pageBridge.agentMarket.getState()).previewEnabled;
  } catch {
    // The menu also works without specialists.
    return false;
  }
}

/**
 * Returns the entries of the menu's first page. The text field calls this, so that they are loaded before the menu
 * opens.
 */
export function useRootItems(): readonly RootItem[] {
  const [items, setItems] = useState<readonly RootItem[]>(WITHOUT_SPECIALISTS);
  useEffect(() => {
    specialistsAreOn ??= askForSpecialists();
    void specialistsAreOn.then((areOn) => areOn && setItems(ROOT_ITEMS));
  }, []);
  return items;
}
