// Saves the pictures in the results of tools, such as screenshots, as files. So the conversation can show them, and the
// agent can show them in its answer.

import { basename } from "node:path";
import type { CustomToolDefinition, ToolResult } from "@velmora/shared/types/agent-runtime.ts";
import { formatImageMarker, IMAGE_GENERATION_TOOL } from "@velmora/shared/utils/generated-images.ts";
import { digestOf } from "../media/media-service.ts";
import { keepPicture } from "../media/picture-files.ts";

const HINT = "要给用户看这张图，就在答复里写 ![说明](<localPath>)";

export function withShownPictures(tools: CustomToolDefinition[]): CustomToolDefinition[] {
  return tools.map((tool) => {
    // This tool saves its pictures itself.
    if (tool.name === IMAGE_GENERATION_TOOL) return tool;
    return { ...tool, execute: async (...call) => nameFiles(await tool.execute(...call)) };
  });
}

function nameFiles(result: ToolResult): ToolResult {
  const markers = result.content.flatMap((part) => {
    if (part.type !== "image") return [];
    try {
      const bytes = Buffer.from(part.data, "base64");
      const localPath = keepPicture(bytes, digestOf(bytes), part.mimeType, undefined);
      return [formatImageMarker({ localPath, filename: basename(localPath), mediaType: part.mimeType, hint: HINT })];
    } catch (error) {
      // Only logged, since the agent can still see the picture.
      console.warn("[工具图片] 无法保存:", error);
      return [];
    }
  });
  if (markers.length === 0) return result;
  return { ...result, content: [...result.content, { type: "text", text: markers.join("\n") }] };
}
