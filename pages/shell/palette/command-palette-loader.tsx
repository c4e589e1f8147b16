// Loads the palette in a quiet moment after the start, because people type into it as soon as they have called it.
import { useAtom } from "jotai";
import { type ComponentType, useEffect, useState } from "react";
import { commandPaletteOpenAtom } from "../../state/navigation.ts";
import { showFailure } from "../../ui/failures.ts";

/** Long after the start, so that neither slows the other down. */
const DELAY_MS = 3000;

/** Not `lazy`, which would show even a loaded palette late at its first opening. */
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
  return Palette ? <Palette /> : <KeysRest />;
}

/** Stands in for the palette while it loads: what is typed for it must not get into the composer, and be sent. */
function KeysRest() {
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
