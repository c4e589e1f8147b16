// The picture and the video tools against a service that misbehaves. The real one is used in `tests/media`.
import { createHash, randomUUID } from "node:crypto";
import { once } from "node:events";
import { readdirSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { PREPARED_PICTURE, PREPARED_VIDEO } from "../../../../services/local/generation/prepared-maker.ts";
import { sendJson } from "../../../../services/local/http.ts";
import { remember } from "../media/media-registry.ts";
import { getAttachmentsDir, getConfigDir } from "../storage/config-paths.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { buildPiVelmoraImageTools } from "./image-tools.ts";
import type { VideoContext } from "./video-jobs.ts";
import { buildPiVelmoraVideoTools } from "./video-tools.ts";

type Answer = (response: ServerResponse, key: string) => unknown;

const ID = randomUUID();
const sha256 = (bytes: Buffer | string) => createHash("sha256").update(bytes).digest("hex");
const json =
  (body: object, status = 200): Answer =>
  (response) =>
    sendJson(response, status, body);

let context: VideoContext;
let origin: string;
let answers: Record<"order" | "query" | "file" | "media", Answer>;
let orders: { arguments: Record<string, unknown> }[];
/** Issued, and not released yet. */
let credentials: Set<string>;

const job = (more?: object) =>
  json({
    request_id: ID,
    model: "minimax-h3",
    status: "succeeded",
    resolution: "480p",
    duration: 5,
    price_cny: "0.50",
    url: `${origin}/file`,
    ...more,
  });
const picture = (more?: object) =>
  json({
    ok: true,
    request_id: ID,
    model: "gpt-image-2.6",
    size: "1K",
    quality: "auto",
    price_cny: "0.15",
    media_type: "image/png",
    extension: ".png",
    size_bytes: PREPARED_PICTURE.length,
    sha256: sha256(PREPARED_PICTURE),
    data_base64: PREPARED_PICTURE.toString("base64"),
    ...more,
  });

beforeEach(async () => {
  onTestFinished(useTestDataRoot().remove);
  const server = createServer(async (request, response) => {
    const { url = "", method, headers } = request;
    const body = await text(request);
    if (url.includes("/media/")) return answers.media(response, "");
    if (method === "POST") orders.push(JSON.parse(body));
    answers[url === "/file" ? "file" : method === "POST" ? "order" : "query"](response, headers.authorization ?? "");
  }).listen(0, "127.0.0.1");
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, "listening");
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  answers = {
    order: job({ status: "running" }),
    query: job(),
    file: (response) => response.end(PREPARED_VIDEO),
    media: json({}, 500),
  };
  orders = [];
  credentials = new Set();
  const issued = credentials;
  context = {
    sessionId: "s1",
    apiKey: "of-the-run",
    baseUrl: `${origin}/v1/`,
    agentCwd: getConfigDir(),
    watch: { intervalMs: 1, limitMs: 60_000 },
    workCredential: {
      authorize: async () => [...issued.add(`key-${issued.size}`)].at(-1)!,
      release: (key) => void issued.delete(key),
    },
  };
});

async function use(name: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<string> {
  const tools = [...buildPiVelmoraImageTools(context), ...buildPiVelmoraVideoTools(context)];
  try {
    const { content } = await tools.find((tool) => tool.name.endsWith(name))!.execute("call-1", input, signal);
    return content.map((part) => (part.type === "text" ? part.text : "<picture>")).join("");
  } catch (error) {
    return `failed: ${(error as Error).message}`;
  } finally {
    await expect.poll(() => credentials.size).toBe(0);
  }
}
const paint = () => use("generate_image", { prompts: ["猫"] });
const film = (more?: object, signal?: AbortSignal) => use("generate_video", { prompt: "猫", ...more }, signal);
const savedFiles = () =>
  readdirSync(getConfigDir(), { recursive: true, encoding: "utf8" }).filter((name) => /\.(?:png|mp4|tmp)$/.test(name));

test.each([
  [{ price_cny: "0.16" }, "数据格式无效"],
  [{ size_bytes: PREPARED_PICTURE.length + 1 }, "大小校验失败"],
  [{ sha256: sha256("other") }, "哈希校验失败"],
])("a picture with %j leaves no file", async (fault, message) => {
  answers.order = picture(fault);
  expect(await paint()).toBe(`failed: 图片 1 生成失败：Velmora文生图返回的图片${message}`);
  expect(savedFiles()).toEqual([]);
});

test("without a working folder and without the media service, the files are still kept", async () => {
  context.agentCwd = undefined;
  expect(await film()).toMatch(/^视频已生成.*视频已保存到本地，临时副本待同步：.*500/s);
  answers.order = picture();
  expect(await paint()).toMatch(
    /^<picture>图片已生成：.*\n\[VELMORA_IMAGE_ATTACHMENT:.*\n图片已保存在本地，临时副本待同步/,
  );
  expect(readdirSync(`${getAttachmentsDir()}/s1`)).toHaveLength(2);
  expect(orders.map((order) => order.arguments.idempotency_key)).toEqual([
    `video:${sha256("s1:call-1")}`,
    `personal-image:${sha256("s1:call-1:0")}`,
  ]);
});

test("nothing is ordered over plain HTTP elsewhere, without a credential, or with an unknown reference", async () => {
  expect(await film({ images: ["media:gone"] })).toContain("参考图片不存在");
  context.baseUrl = "http://gateway.test/v1";
  expect([await paint(), await film()].join()).toMatch(/文生图服务地址无效.*视频服务地址无效/);
  context.workCredential = undefined;
  expect(await paint()).toContain("需要中央工作授权");
  expect(orders).toEqual([]);
});

test("a picture that was renamed is still a reference, as long as the service has a copy", async () => {
  const copy = { sha256: sha256("a"), id: ID, expires_at: "", url: "https://files.test/a", url_expires_at: 1 };
  const place = join(getConfigDir(), "velmora-image-1.png");
  remember({ sessionId: "s1" }, place, "image/png", { sha256: copy.sha256, size: 1 }, copy);
  answers.media = json({}, 404);
  expect(await film({ images: [`media:${ID}`] })).toContain(`请把它放回 ${place}`);
  expect(orders).toEqual([]);
  answers.media = json(copy);
  await film({ images: [`media:${ID}`] });
  expect(orders).toMatchObject([{ arguments: { images: [copy.url] } }]);
});

function* beyondTheLimit() {
  yield PREPARED_VIDEO;
  const mebibyte = Buffer.alloc(1024 * 1024);
  for (let count = 0; count < 256; count++) yield mebibyte;
}

test.each<[string, () => Partial<typeof answers>, string]>([
  ["a refused query", () => ({ query: json({}, 401) }), "视频请求失败（401）"],
  ["a lost connection", () => ({ query: (response) => response.destroy() }), "fetch failed"],
  ["a malformed record", () => ({ order: job({ duration: 16 }) }), "15"],
  ["a plain address elsewhere", () => ({ query: job({ url: "http://files.test/a.mp4" }) }), "HTTPS"],
  ["a redirect", () => ({ file: (response) => response.writeHead(302, { location: "/v1/x" }).end() }), "fetch failed"],
  ["a web page", () => ({ file: (response) => response.end("<html>no video</html>") }), "不是 MP4"],
  [
    "a broken download",
    () => ({ file: (response) => response.write(PREPARED_VIDEO, () => response.destroy()) }),
    "terminated",
  ],
  ["too large a file", () => ({ file: (response) => Readable.from(beyondTheLimit()).pipe(response) }), "超过 256 MiB"],
])("after %s the model has the job's id, and there is no file", async (_what, faults, message) => {
  Object.assign(answers, faults());
  expect(await film()).toMatch(new RegExp(`^failed: .*${message}.*\n任务 ${ID}，使用 get_video_status`));
  expect([orders.length, savedFiles()]).toEqual([1, []]);
});

test("the model reads the service's own sentence about a refused order", async () => {
  answers.order = json({ detail: "现在请求太多，12 秒后可以再试。" }, 429);
  expect([await paint(), await film()]).toEqual([
    "failed: 图片 1 生成失败：Velmora文生图请求失败（429）：现在请求太多，12 秒后可以再试。",
    "failed: 视频请求失败（429）：现在请求太多，12 秒后可以再试。",
  ]);
});

test("a video that the provider couldn't make counts as a failed call", async () => {
  answers.query = job({ status: "failed", url: undefined, detail: "请重试" });
  expect(await film()).toBe(`failed: 视频任务 ${ID} 生成失败，未扣款。\n服务说明：请重试`);
});

test("an expired credential is replaced for a query, and never for an order", async () => {
  answers.query = (response, key) => (key === "Bearer key-0" ? json({}, 401) : job())(response, key);
  expect(await film()).toContain("480p，5 秒，本次 ¥0.50。");
  answers.order = json({}, 401);
  expect([await film(), orders.length]).toEqual(["failed: 视频请求失败（401）：{}", 2]);
});

test("the watch ends with its time, or at once with a stop", async () => {
  answers.order = job({ status: "running", progress: 0 });
  context.watch = { intervalMs: 3_600_000, limitMs: 0 };
  expect(await film()).toContain(`视频仍在生成（0%）。任务 ${ID}`);
  context.watch.limitMs = 3_600_000;
  expect(await film({}, AbortSignal.timeout(200))).toMatch(/^failed: .*abort/);
});
