import { useSetAtom } from "jotai";
import { useEffect } from "react";
import { modelChannelsAtom } from "../../../state/models.ts";

/** Whoever opens the list sees it as it is now. A connection that is not in it may be a new one. */
export function useChannelReload(isWanted: boolean): void {
  const setChannels = useSetAtom(modelChannelsAtom);
  useEffect(() => {
    if (!isWanted) return;
    pageBridge.listChannels().then(setChannels, (error) => console.error("[ModelPicker] 读取模型列表失败:", error));
  }, [isWanted, setChannels]);
}
