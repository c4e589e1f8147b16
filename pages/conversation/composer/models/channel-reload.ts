import { useSetAtom } from "jotai";
import { useEffect } from "react";
import { readChannelsAtom } from "../../../state/read-channels.ts";

/** Loads the model channels again when their list is opened, or when the selected one is missing and may be new. */
export function useChannelReload(isWanted: boolean): void {
  const readChannels = useSetAtom(readChannelsAtom);
  useEffect(() => {
    if (isWanted) readChannels().catch((error) => console.error("[ModelPicker] 读取模型列表失败:", error));
  }, [isWanted, readChannels]);
}
