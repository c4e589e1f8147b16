import { useSetAtom } from "jotai";
import { useEffect } from "react";
import { readModelChannelsAtom } from "../../../state/read-model-channels.ts";

/** Loads the model channels again when their list is opened, or when the selected one is missing and may be new. */
export function useModelChannelReload(isWanted: boolean): void {
  const readChannels = useSetAtom(readModelChannelsAtom);
  useEffect(() => {
    if (isWanted) readChannels().catch((error) => console.error("[ModelPicker] 读取模型列表失败:", error));
  }, [isWanted, readChannels]);
}
