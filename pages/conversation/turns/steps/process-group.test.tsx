import type { ContentBlock } from "@velmora/shared/types/agent-message.ts";
import { renderToString } from "react-dom/server";
import { StickToBottom } from "use-stick-to-bottom";
import { expect, it } from "vitest";
import { TooltipProvider } from "../../../ui/tooltip.tsx";
import { ProcessGroup } from "./process-group.tsx";

it("isn't shown for thoughts that the model hides, except while it thinks", () => {
  const show = (block: ContentBlock, isStreaming = false) =>
    renderToString(
      <StickToBottom>
        <TooltipProvider>
          <ProcessGroup
            items={[{ block, index: 0 }]}
            expansionKey="k"
            isStreaming={isStreaming}
            isPast={false}
            isLast
            renderBlock={() => null}
          />
        </TooltipProvider>
      </StickToBottom>,
    );
  const hidden: ContentBlock = { type: "thinking", thinking: "" };
  expect(show(hidden)).not.toContain("<button");
  expect(show(hidden, true)).toContain("正在分析任务");
  expect(show({ ...hidden, thinking: "想" })).toContain("思考过程");
});
