import { useSetAtom } from "jotai";
import { useEffect } from "react";
import { modelChannelsAtom } from "../../../state/models.ts";

/** Reads the model connections again: when their list opens, or when the chosen one is missing and may be new. */
export function useChannelReload(isWanted: boolean): void {
  const setChannels = useSetAtom(modelChannelsAtom);
  useEffect(() => {
    if (!isWanted) return;
    pageBridge.listChannels().then(setChannels, (error) => console.error("[ModelPicker] 读取模型列表失败:", error));
  }, [isWanted, setChannels]);
}
