// Orders a video from the personal service, watches the job, and describes it to the model. Errors after the order
// contain the job's id, since the model could otherwise only order and pay again.
import { createHash } from "node:crypto";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { VIDEO_OFFER, VIDEO_RESOLUTIONS } from "@velmora/shared/config/media-offers.ts";
import type { ToolResult } from "@velmora/shared/types/agent-runtime.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { parseWithSchema } from "@velmora/shared/utils/schema.ts";
import { keepsCredentials } from "@velmora/shared/utils/service-address.ts";
import * as z from "zod";
import { createTextToolResult } from "../adapters/tools/tool-results.ts";
import { listSessionMedia } from "../media/media-registry.ts";
import { findRemoteMedia } from "../media/media-service.ts";
import { syncLocalMedia } from "../media/session-media.ts";
import { getConversationAttachmentsDir } from "../storage/config-paths.ts";
import {
  askService,
  type PaidCall,
  type PaidMediaContext,
  readRefusedAnswer,
  registerMedia,
  runPaidCall,
  serviceAddress,
} from "./paid-media.ts";
import { downloadVideo } from "./video-download.ts";

const WATCH = { intervalMs: 5000, limitMs: 15 * 60_000 };
const MAX_REFUSAL_LENGTH = 1000;
const WITHOUT_CREDENTIAL = "个人视频生成需要中央工作授权";
const MEDIA_REFERENCE = "media:";

export interface VideoContext extends PaidMediaContext {
  /** How often and for how long the job is checked. */
  watch?: typeof WATCH;
}

const jobIdSchema = z.object({ request_id: z.uuid() });
const jobSchema = jobIdSchema.extend({
  model: z.literal(VIDEO_OFFER.model),
  status: z.enum(["running", "succeeded", "failed", "violation", "unknown"]),
  resolution: z.enum(VIDEO_RESOLUTIONS),
  duration: z.int().min(1).max(VIDEO_OFFER.maxSeconds),
  price_cny: z.string().regex(/^\d+(?:\.\d+)?$/),
  progress: z.number().min(0).max(100).optional(),
  url: z.url().optional(),
  /** The provider's own error text. */
  detail: z.string().optional().catch(undefined),
});
type Job = z.output<typeof jobSchema>;

export function generateVideo(
  context: VideoContext,
  toolCallId: string,
  input: { images?: string[] },
  signal?: AbortSignal,
): Promise<ToolResult> {
  const { intervalMs, limitMs } = context.watch ?? WATCH;
  return runPaidCall(context, WITHOUT_CREDENTIAL, signal, async (call) => {
    const address = endpoint(call);
    const images: string[] = [];
    for (const reference of input.images ?? []) images.push(await resolveReference(call, reference));
    const key = createHash("sha256").update(`${call.sessionId}:${toolCallId}`).digest("hex");
    const record = await submit(call, address, { ...input, images, idempotency_key: `video:${key}` });

    const { request_id: id } = parseWithSchema(jobIdSchema, record);
    return namingJob(id, async () => {
      const deadline = Date.now() + limitMs;
      let job = readJob(call, record);
      while (job.status === "running" && Date.now() < deadline) {
        await pause(intervalMs, undefined, { signal });
        job = await queryJob(call, id);
      }
      return videoResult(call, job);
    });
  });
}

export function getVideoStatus(context: VideoContext, id: string, signal?: AbortSignal): Promise<ToolResult> {
  return runPaidCall(context, WITHOUT_CREDENTIAL, signal, (call) =>
    namingJob(id, async () => videoResult(call, await queryJob(call, id))),
  );
}

/** There will be no video, so asking about the job again is of no use. */
class VideoFailure extends Error {}

async function namingJob(id: string, work: () => Promise<ToolResult>): Promise<ToolResult> {
  try {
    return await work();
  } catch (cause) {
    if (cause instanceof VideoFailure) throw cause;
    throw new Error(`${errorMessage(cause)}\n任务 ${id}，使用 get_video_status 查询原任务，不要重复生成。`, { cause });
  }
}

function endpoint({ baseUrl }: PaidCall): string {
  const { origin, pathname } = serviceAddress(baseUrl, "/videos/generations", "视频服务地址无效");
  return origin + pathname;
}

async function resolveReference(call: PaidCall, reference: string): Promise<string> {
  if (!reference.startsWith(MEDIA_REFERENCE)) return reference;
  const id = reference.slice(MEDIA_REFERENCE.length);
  const entry = listSessionMedia(call.sessionId).find(({ assetId }) => assetId === id);
  if (!entry?.mediaType.startsWith("image/")) throw new Error("参考图片不存在，请从历史素材中重新引用");
  if (entry.localAvailable) return (await syncLocalMedia(call, entry.localPath)).url;
  // Agents often give a new picture a better name.
  const copy = await findRemoteMedia(call, entry.sha256);
  if (!copy) throw new Error(`参考图片被移动或删除了，临时副本也已过期。请把它放回 ${entry.localPath}，再试一次`);
  return copy.url;
}

async function submit(call: PaidCall, address: string, order: object): Promise<unknown> {
  const response = await askService(call, address, { action: "generate_video", arguments: order }).catch((cause) => {
    call.signal.throwIfAborted();
    throw new Error(`${errorMessage(cause)}\n视频请求可能已提交，请先核对账单，不要自动重新生成。`, { cause });
  });
  return readAnswer(response);
}

async function queryJob(call: PaidCall, id: string): Promise<Job> {
  const ask = () => askService(call, `${endpoint(call)}/${id}`);
  let response = await ask();
  if (response.status === 401) {
    await response.body?.cancel();
    await call.renewCredential();
    response = await ask();
  }
  return readJob(call, await readAnswer(response));
}

async function readAnswer(response: Response): Promise<unknown> {
  if (response.ok) return response.json();
  const said = await readRefusedAnswer(response, MAX_REFUSAL_LENGTH);
  throw new Error(`视频请求失败（${response.status}）：${said}`);
}

/** The address must be encrypted, unless both the service and the address are on this computer. */
function readJob({ baseUrl }: PaidCall, record: unknown): Job {
  const job = parseWithSchema(jobSchema, record);
  const url = job.url === undefined ? undefined : new URL(job.url);
  if (url && url.protocol !== "https:" && !(keepsCredentials(url) && new URL(baseUrl).protocol === "http:")) {
    throw new Error("视频下载地址必须是 HTTPS 地址");
  }
  return job;
}

const WITHOUT_VIDEO: Record<Exclude<Job["status"], "succeeded">, (job: Job) => string> = {
  running: ({ request_id, progress }) =>
    `视频仍在生成${progress === undefined ? "" : `（${progress}%）`}。任务 ${request_id}，使用 get_video_status 查询原任务，不要重复生成。`,
  unknown: ({ request_id }) => `视频任务 ${request_id} 结果未知，尚未扣款。请保留任务编号供核查，不要自动重新生成。`,
  violation: ({ request_id }) => `视频任务 ${request_id} 未通过内容审核，未扣款。`,
  failed: ({ request_id }) => `视频任务 ${request_id} 生成失败，未扣款。`,
};

async function videoResult(call: PaidCall, job: Job): Promise<ToolResult> {
  const { request_id: id, status, url, detail, resolution, duration, price_cny } = job;
  if (status !== "succeeded") {
    const text = WITHOUT_VIDEO[status](job) + (detail ? `\n服务说明：${detail}` : "");
    if (status === "failed" || status === "violation") throw new VideoFailure(text);
    return createTextToolResult(text, job);
  }
  if (!url) throw new Error("视频任务未返回下载地址");
  const { agentCwd, sessionId, signal } = call;
  const folder = agentCwd ? join(agentCwd, "generated-videos") : getConversationAttachmentsDir(sessionId);
  const localPath = join(folder, `velmora-video-${id}.mp4`);
  const sizeBytes = await downloadVideo({ id, url, path: localPath, signal });
  const text = [
    `视频已生成：[${basename(localPath)}](<${localPath.replaceAll("\\", "/")}>)`,
    `${resolution}，${duration} 秒，本次 ¥${price_cny}。`,
    `已保存：${localPath}`,
    await registerMedia(call, localPath, "视频已保存到本地"),
  ].join("\n");
  return createTextToolResult(text, { ...job, localPath, mediaType: "video/mp4", sizeBytes });
}
