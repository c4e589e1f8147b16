import { createContext, type RefObject, useContext, useEffect, useRef } from "react";

/** The text field, which keeps the focus while a menu is open. */
export const MenuField = createContext<HTMLElement | undefined>(undefined);

const ID = "chosen-option";

/** For each option of a menu. The chosen one is scrolled into view, and a screen reader tells it. */
export function useChosenOption<Option extends HTMLElement>(isChosen: boolean): RefObject<Option | null> {
  const option = useRef<Option>(null);
  const field = useContext(MenuField);
  useEffect(() => {
    const chosen = option.current;
    if (!isChosen || !chosen) return undefined;
    chosen.scrollIntoView({ block: "nearest" });
    chosen.id = ID;
    field?.setAttribute("aria-activedescendant", ID);
    return () => {
      chosen.removeAttribute("id");
      field?.removeAttribute("aria-activedescendant");
    };
  }, [isChosen, field]);
  return option;
}
