// The view of scheduled tasks: the list, or the editor of one task.
import { useAtomValue } from "jotai";
import { lazy } from "react";
import { isAutomationEditorOpenAtom } from "../state/automations.ts";
import { AutomationList } from "./automation-list.tsx";

const AutomationEditor = lazy(() => import("./automation-editor.tsx"));

export default function AutomationsPage() {
  return useAtomValue(isAutomationEditorOpenAtom) ? <AutomationEditor /> : <AutomationList />;
}
