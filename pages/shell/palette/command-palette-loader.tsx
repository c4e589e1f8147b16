// Loads the command palette shortly after the start, because people start typing as soon as they have opened it.
import { useAtom } from "jotai";
import { type ComponentType, useEffect, useState } from "react";
import { commandPaletteOpenAtom } from "../../state/navigation.ts";
import { showFailure } from "../../ui/failures.ts";

/** Long enough that loading doesn't slow down the start. */
const DELAY_MS = 3000;

/** `lazy` isn't used, because it would delay the first opening even if the palette is already loaded. */
export function CommandPaletteLoader() {
  const [isOpen, setOpen] = useAtom(commandPaletteOpenAtom);
  const [Palette, setPalette] = useState<ComponentType>();
  const isLoaded = Palette !== undefined;
  useEffect(() => {
    if (isLoaded) return;
    const load = () =>
      import("./command-palette.tsx").then(
        (palette) => setPalette(() => palette.default),
        (error) => {
          if (!isOpen) return console.error("[查找] 加载失败:", error);
          showFailure("[查找] 加载失败:", error, "查找没能打开，请稍后再试");
          setOpen(false);
        },
      );
    if (isOpen) {
      void load();
      return;
    }
    const timer = setTimeout(() => requestIdleCallback(load), DELAY_MS);
    return () => clearTimeout(timer);
  }, [isLoaded, isOpen, setOpen]);
  if (!isOpen) return null;
  return Palette ? <Palette /> : <KeyboardBlocker />;
}

/** Blocks the keyboard while the palette is loading. Otherwise the text would be typed into the composer, and sent. */
function KeyboardBlocker() {
  useEffect(() => {
    const hold = (event: Event) => {
      event.preventDefault();
      event.stopPropagation();
    };
    const names = ["keydown", "beforeinput"];
    for (const name of names) window.addEventListener(name, hold, true);
    return () => {
      for (const name of names) window.removeEventListener(name, hold, true);
    };
  }, []);
  return null;
}
