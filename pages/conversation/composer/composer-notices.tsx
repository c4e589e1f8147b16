// Notices above the composer's text, shown before the person has written anything.
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { Lightbulb, X } from "lucide-react";
import { removeMapKey } from "../../state/collections.ts";
import { sessionInitialMessageAtom } from "../../state/composer.ts";
import { modelPickerOpenAtom } from "../../state/models.ts";
import { sessionRunningAtomFamily } from "../../state/runs.ts";
import { Button } from "../../ui/button.tsx";
import { sendComposerMessage } from "../sending/send-message.ts";
import { sessionAtomFamily } from "../session.ts";

export function ChooseModelNotice({ sessionId }: { sessionId: string }) {
  const { channelId, hasUsableModel } = useAtomValue(sessionAtomFamily(sessionId));
  const openPicker = useSetAtom(modelPickerOpenAtom);
  if (channelId && hasUsableModel) return null;
  return (
    <p className="flex items-center justify-between gap-3 border-line border-b px-4 py-2 text-sm">
      选择Velmora云模型即可开始
      <Button size="sm" onClick={() => openPicker(true)}>
        选择模型
      </Button>
    </p>
  );
}

/** A suggestion for the next message. A click sends it. */
export function SuggestedMessage({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const suggestion = useAtomValue(sessionInitialMessageAtom).get(sessionId);
  const setSuggestions = useSetAtom(sessionInitialMessageAtom);
  const { running } = useAtomValue(sessionRunningAtomFamily(sessionId));
  if (!suggestion || running) return null;
  return (
    <div className="m-2 mb-0 flex items-start rounded-lg bg-accent/6">
      <button
        type="button"
        onClick={() => void sendComposerMessage(store, sessionId, suggestion)}
        className="flex min-w-0 grow items-start gap-2 rounded-lg px-3 py-2 text-left text-sm hover:bg-accent/6"
      >
        <Lightbulb aria-hidden className="mt-0.5 size-4 shrink-0 text-accent" />
        <span className="line-clamp-3">{suggestion}</span>
      </button>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label="移除建议"
        className="m-1"
        onClick={() => setSuggestions((all) => removeMapKey(all, sessionId))}
      >
        <X />
      </Button>
    </div>
  );
}
