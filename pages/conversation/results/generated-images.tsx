// The pictures that the agent has created in a turn. They are loaded from their files, because stored results don't
// contain the pictures' data.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { IMAGE_GENERATION_TOOL } from "@velmora/shared/utils/generated-images.ts";
import { useMemo } from "react";
import { AttachedImages } from "../attached-images.tsx";
import { getContentBlocks } from "../messages/message-text.ts";
import { useToolResults } from "../messages/tool-results.ts";

interface GeneratedImagesProps {
  turnMessages: SDKMessage[];
  sessionId: string | undefined;
}

/** Only turns in which the agent has called the tool for pictures subscribe to results. */
export function GeneratedImages({ turnMessages, sessionId }: GeneratedImagesProps) {
  const callIds = useMemo(() => {
    const blocks = turnMessages.flatMap(getContentBlocks);
    const ids = blocks.flatMap((block) =>
      block.type === "tool_use" && block.name === IMAGE_GENERATION_TOOL ? [block.id] : [],
    );
    return [...new Set(ids)];
  }, [turnMessages]);
  return callIds.length > 0 ? <ImagesOfCalls callIds={callIds} sessionId={sessionId} /> : null;
}

function ImagesOfCalls({ callIds, sessionId }: { callIds: string[]; sessionId: string | undefined }) {
  const findResult = useToolResults();
  const images = callIds.flatMap((id) => findResult(id)?.images ?? []);
  if (images.length === 0) return null;
  return (
    <section aria-label="生成的图片" className="mt-2">
      <AttachedImages
        images={images.map(({ localPath, filename }) => ({ path: localPath, filename }))}
        sessionId={sessionId}
      />
    </section>
  );
}
