// The entry point of all windows. The `window` parameter in the URL selects the type of window.
import "../../ui/fonts.ts";
import "../../ui/styles.css";
import { getDefaultStore } from "jotai";
import { type ComponentType, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { isWindowsPlatform } from "../../rules/platform.ts";
import { systemPrefersDark, themeModeAtom, themeStyleAtom } from "../../state/theme/theme.ts";
import { applyInterfaceVariantClass, applyThemeClasses } from "../../state/theme/theme-rules.ts";
import { explainFieldsInChinese } from "../../window/field-messages.ts";
import { loadGatedWindow } from "./gated-window.tsx";

/** The root components of all windows except the main one, which is used for every other value. */
const WINDOW_KINDS: Record<string, () => Promise<{ default: ComponentType }>> = {
  "quick-task": () => import("../../quick-task/quick-task-app.tsx"),
  "voice-dictation": () => import("../../dictation/dictation-window.tsx"),
  "voice-dictation-indicator": () => import("../../dictation/indicator-window.tsx"),
  "detached-preview": () => import("../../files/preview/detached-window.tsx"),
};

const kind = new URLSearchParams(location.search).get("window") ?? "";
const isMainWindow = !Object.hasOwn(WINDOW_KINDS, kind);
const loading = isMainWindow ? loadGatedWindow() : WINDOW_KINDS[kind]!().then(({ default: Tree }) => <Tree />);

const page = document.documentElement;
page.dataset.windows = String(isWindowsPlatform());
page.classList.add("personal-desktop");
page.classList.toggle("velmora-main-window", isMainWindow);
const store = getDefaultStore();
applyThemeClasses(store.get(themeModeAtom), store.get(themeStyleAtom), systemPrefersDark());
applyInterfaceVariantClass();
explainFieldsInChinese();

void loading.then((tree) => createRoot(document.getElementById("root")!).render(<StrictMode>{tree}</StrictMode>));
