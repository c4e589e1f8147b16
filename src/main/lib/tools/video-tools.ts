// The agent's tools for creating a video, and for checking one that was ordered earlier.
import { VIDEO_OFFER, VIDEO_RESOLUTIONS } from "@velmora/shared/config/media-offers.ts";
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import { Type } from "../run/parameter-types.ts";
import { checkArguments } from "./check-arguments.ts";
import { generateVideo, getVideoStatus, type VideoContext } from "./video-jobs.ts";

const videoParameters = Type.Object({
  prompt: Type.String({ minLength: 1, maxLength: 20_000 }),
  aspect_ratio: Type.Optional(Type.Enum(["portrait", "landscape"], { type: "string" })),
  resolution: Type.Optional(Type.Enum([...VIDEO_RESOLUTIONS], { type: "string" })),
  duration: Type.Optional(Type.Integer({ minimum: 1, maximum: VIDEO_OFFER.maxSeconds })),
  images: Type.Optional(Type.Array(Type.String(), { maxItems: 9 })),
  audios: Type.Optional(Type.Array(Type.String(), { maxItems: 3 })),
  seed: Type.Optional(Type.Integer()),
  prompt_skill: Type.Optional(Type.Boolean()),
});
const statusParameters = Type.Object({ request_id: Type.String({ format: "uuid" }) });

export function buildPiVelmoraVideoTools(context: VideoContext): CustomToolDefinition[] {
  return [
    {
      name: "mcp__velmora_video__generate_video",
      label: "Velmora视频生成",
      description:
        "Generate a minimax-h3 video only when the user explicitly requests it. Price per second: 480p CNY 0.10, 768p CNY 0.14, 1080p CNY 0.30. Duration 1–15 seconds, 1080p at most 10. Optional references: up to 9 images and 3 audios as media:<asset-id> references or HTTPS URLs; use media references from this session to reuse local originals and refresh expired links; never copy base64 or send local paths. Defaults: landscape, 480p, 5 seconds (CNY 0.50). Write a detailed shot-by-shot prompt including timing, camera, dialogue and sound. Results are saved locally. On interruption use get_video_status with the original request_id; never automatically resubmit.",
      promptSnippet: "按用户明确要求生成视频；480p/768p/1080p 售价分别为每秒 ¥0.10/¥0.14/¥0.30。",
      parameters: videoParameters,
      execute: async (toolCallId, input, signal) =>
        generateVideo(context, toolCallId, await checkArguments(videoParameters, input), signal),
    },
    {
      name: "mcp__velmora_video__get_video_status",
      label: "查询视频任务",
      description:
        "Query an existing video request_id; download and save the MP4 when completed. Does not create a new paid generation. If still running, wait before querying again.",
      parameters: statusParameters,
      execute: async (_id, input, signal) =>
        getVideoStatus(context, (await checkArguments(statusParameters, input)).request_id, signal),
    },
  ];
}
