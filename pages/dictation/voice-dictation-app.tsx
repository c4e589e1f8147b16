import { useSetAtom } from "jotai";
import { lazy, Suspense, useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { type DictationView, dictationStatusAtom, IDLE_VIEW } from "./dictation-view.ts";
import type { Recorder } from "./recorder.ts";

const DictationPanel = lazy(() => import("./dictation-panel.tsx"));

/** Records when the core starts a dictation. If `embedded` in the main window, it renders nothing. */
export function VoiceDictationApp({ embedded = false }: { embedded?: boolean }) {
  const [view, setView] = useState(IDLE_VIEW);
  const setStatus = useSetAtom(dictationStatusAtom);
  const link = useRef<ReturnType<typeof followDictation>>(null);
  useEffect(() => {
    const show = (change: Partial<DictationView>) => {
      if (!embedded) setView((shown) => ({ ...shown, ...change }));
      else if (change.status) setStatus(change.status);
    };
    link.current = followDictation(show, embedded);
    return link.current.end;
  }, [embedded, setStatus]);
  if (embedded) return null;
  return (
    <Suspense>
      <DictationPanel view={view} onStop={() => link.current?.stop()} onClose={() => link.current?.close()} />
    </Suspense>
  );
}

/**
 * The recorder is loaded when the first dictation starts. Events that arrive in the meantime are handled afterwards, in
 * the same order.
 */
function followDictation(show: (change: Partial<DictationView>) => void, isEmbedded: boolean) {
  let loading: Promise<Recorder | null> | undefined;
  const withRecorder = (act: (recorder: Recorder) => void) =>
    void loading?.then((recorder) => recorder && act(recorder));

  async function load(): Promise<Recorder | null> {
    try {
      return (await import("./recorder.ts")).createRecorder(show, isEmbedded);
    } catch (error) {
      console.error("[语音输入] 加载失败:", error);
      loading = undefined;
      toast.error("唤起语音输入失败");
      await pageBridge.hideVoiceDictation({ failure: "唤起语音输入失败" });
      return null;
    }
  }

  const stop = () => withRecorder(({ recording }) => recording?.stop());
  const unsubscribers = [
    pageBridge.onVoiceDictationShown(() => {
      loading ??= load();
      withRecorder((recorder) => recorder.start());
    }),
    pageBridge.onVoiceDictationToggleStop(stop),
    pageBridge.onVoiceDictationTranscript((text) => withRecorder(({ recording }) => recording?.onTranscript(text))),
    pageBridge.onVoiceDictationState((state) => withRecorder(({ recording }) => recording?.onState(state))),
  ];
  return {
    stop,
    close: () => (loading ? withRecorder(({ recording }) => recording?.close()) : void pageBridge.hideVoiceDictation()),
    end() {
      for (const unsubscribe of unsubscribers) unsubscribe();
      withRecorder(({ recording }) => recording?.isOver || recording?.close());
    },
  };
}
