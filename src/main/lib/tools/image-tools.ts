// The agent's tool for creating pictures. Each call is one paid request, which is never repeated here.
import { createHash, hash } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { PICTURE_OFFER } from "@velmora/shared/config/media-offers.ts";
import type { CustomToolDefinition, ToolResult } from "@velmora/shared/types/agent-runtime.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { formatImageMarker, IMAGE_GENERATION_TOOL } from "@velmora/shared/utils/generated-images.ts";
import * as z from "zod";
import { saveAttachmentBytes } from "../files/attachments.ts";
import { Type } from "../run/parameter-types.ts";
import { resolveAttachmentPath } from "../storage/config-paths.ts";
import { replaceFile } from "../storage/replace-file.ts";
import { letOthersFirst } from "../storage/with-pauses.ts";
import { checkArguments } from "./check-arguments.ts";
import {
  askService,
  type PaidCall,
  type PaidMediaContext,
  readRefusedAnswer,
  registerMedia,
  runPaidCall,
  serviceAddress,
} from "./paid-media.ts";

const MAX_BASE64_LENGTH = 28 * 1024 * 1024;
const MAX_REFUSAL_LENGTH = 2000;

const parameters = Type.Object({
  prompts: Type.Array(Type.String({ minLength: 1, maxLength: 20_000 }), {
    minItems: 1,
    maxItems: 4,
    description: "每项是生成一张图片的完整、具体描述；动图请明确要求 animated GIF 并描述动作与循环。",
  }),
});

const imageResponseSchema = z.object({
  ok: z.literal(true),
  request_id: z.uuid(),
  model: z.literal(PICTURE_OFFER.model),
  size: z.literal(PICTURE_OFFER.size),
  quality: z.literal(PICTURE_OFFER.quality),
  price_cny: z.literal(PICTURE_OFFER.priceCny),
  media_type: z.enum(["image/png", "image/jpeg", "image/webp", "image/gif"]),
  extension: z.enum([".png", ".jpg", ".webp", ".gif"]),
  size_bytes: z.int().positive().max(PICTURE_OFFER.maxBytes),
  sha256: z.string().regex(/^[\da-f]{64}$/),
  // Checks only the length, since Zod's own limits would read the whole text.
  data_base64: z.string().refine(({ length }) => length > 0 && length <= MAX_BASE64_LENGTH),
});

export function buildPiVelmoraImageTools(context: PaidMediaContext): CustomToolDefinition[] {
  return [
    {
      name: IMAGE_GENERATION_TOOL,
      label: "Velmora文生图",
      description:
        "Generate images or animated GIFs with the managed image service. Pass one prompt per image in `prompts` (1–4); all images in one call are generated concurrently, so request every image you need in a single call instead of calling repeatedly. Use when the user asks for images, or when an active skill's workflow calls for them (for example, style previews before building a slide deck). Do not call it if the user has declined images, for image analysis, or for plain text answers. Images are saved to the current session.",
      promptSnippet:
        "Velmora文生图：用户要求生图或 GIF 动图，或当前技能流程需要参考图时调用。要几张就在 prompts 里放几条提示词（最多 4 条），一次调用同时生成，不要分多次调用。用户明确不要图时不调用。",
      parameters,
      execute: async (toolCallId, input, signal) =>
        generatePersonalImage(context, toolCallId, (await checkArguments(parameters, input)).prompts, signal),
    },
  ];
}

function generatePersonalImage(
  context: PaidMediaContext,
  toolCallId: string,
  prompts: readonly string[],
  signal?: AbortSignal,
): Promise<ToolResult> {
  return runPaidCall(context, "个人文生图需要中央工作授权", signal, async (call) => {
    const outcomes = await Promise.allSettled(
      prompts.map((prompt, index) => requestPersonalImage(call, toolCallId, index, prompt)),
    );
    call.signal.throwIfAborted();
    const images = outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? [outcome.value] : []));
    const failures = outcomes.flatMap((outcome, index) =>
      outcome.status === "rejected" ? [`图片 ${index + 1} 生成失败：${errorMessage(outcome.reason)}`] : [],
    );
    if (images.length === 0) throw new Error(failures.join("\n"));
    const text = [...images.map(({ summary }) => summary), ...failures].join("\n");
    return {
      content: [...images.map(({ part }) => part), { type: "text", text }],
      details: { images: images.map(({ details }) => details) },
    };
  });
}

async function requestPersonalImage(call: PaidCall, toolCallId: string, index: number, prompt: string) {
  const { sessionId, agentCwd, baseUrl } = call;
  const key = createHash("sha256").update(`${sessionId}:${toolCallId}:${index}`).digest("hex");
  const response = await askService(call, serviceAddress(baseUrl, "/images/generations", "Velmora文生图服务地址无效"), {
    action: "generate_image",
    model: PICTURE_OFFER.model,
    arguments: { prompt, idempotency_key: `personal-image:${key}` },
  });
  const { image, bytes } = await readImage(response);
  const { request_id: requestId, media_type: mediaType, data_base64: data, model, price_cny: priceCny, sha256 } = image;

  const filename = `velmora-image-${requestId.slice(0, 8)}${image.extension}`;
  const { attachment } = await saveAttachmentBytes({ conversationId: sessionId, filename, mediaType }, bytes);
  const workspacePath = agentCwd && join(agentCwd, "generated-images", filename);
  if (workspacePath) {
    await mkdir(dirname(workspacePath), { recursive: true });
    await replaceFile(workspacePath, bytes);
  }
  const summary = [
    `图片已生成：${filename}`,
    ...(workspacePath ? [`已保存到当前工作目录：${workspacePath}`] : []),
    formatImageMarker(attachment),
    await registerMedia(call, workspacePath || resolveAttachmentPath(attachment.localPath), "图片已保存在本地"),
  ].join("\n");
  return {
    part: { type: "image" as const, data, mimeType: mediaType },
    summary,
    details: {
      index,
      generated: true,
      requestId,
      model,
      priceCny,
      sha256,
      sizeBytes: bytes.length,
      ...(workspacePath && { workspacePath }),
    },
  };
}

async function readImage(response: Response) {
  if (!response.ok) {
    const said = await readRefusedAnswer(response, MAX_REFUSAL_LENGTH);
    throw new Error(`Velmora文生图请求失败（${response.status}）：${said}`);
  }
  const parts: Uint8Array[] = [];
  for await (const part of response.body ?? []) parts.push(part);
  const answer = await afterPause(() => Buffer.concat(parts));
  const image = await afterPause(() => imageResponseSchema.parse(parseAnswer(answer))).catch((cause) => {
    throw new Error("Velmora文生图返回的图片数据格式无效", { cause });
  });
  const bytes = await afterPause(() => Buffer.from(image.data_base64, "base64"));
  if (bytes.length !== image.size_bytes) throw new Error("Velmora文生图返回的图片大小校验失败");
  if ((await afterPause(() => hash("sha256", bytes))) !== image.sha256)
    throw new Error("Velmora文生图返回的图片哈希校验失败");
  return { image, bytes };
}

/**
 * Parses the JSON without the long text of the picture, since reading that character by character would block the core.
 */
function parseAnswer(answer: Buffer): unknown {
  const name = answer.indexOf('"data_base64"');
  const start = answer.indexOf('"', name + '"data_base64"'.length) + 1;
  const end = answer.indexOf('"', start);
  const data = answer.toString("latin1", start, end);
  if (name < 0 || start === 0 || end < 0 || data.includes("\\")) return JSON.parse(answer.toString());
  const rest = Buffer.concat([answer.subarray(0, start), answer.subarray(end)]).toString();
  return { ...JSON.parse(rest), data_base64: data };
}

/**
 * Runs the steps one after another, each after a pause in which other work goes on. A step with a large picture takes some
 * ten milliseconds, and many at once would block the core.
 */
async function afterPause<Result>(step: () => Result): Promise<Result> {
  await letOthersFirst();
  return step();
}
