// The media service: stores the pictures and videos of an account for some days, and returns links to them. It has the
// same paths as the cloud's service. The links can't be opened: only the gateway knows them, and replaces them by the
// pictures before a request is sent to a provider.
import { createHash, randomBytes, randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import * as z from "zod";
import type { Database } from "../database.ts";
import { type Routes, readBody, readBytes, ServiceError } from "../http.ts";
import { findPermit, GATEWAY_PATH } from "./gateway.ts";

const KEPT_MS = 7 * 24 * 3_600_000;
/** A host that can't exist. */
const LINK_HOST = "media.velmora.invalid";
const LINK_START = `https://${LINK_HOST}/`;

const digestSchema = z.string().regex(/^[\da-f]{64}$/);

interface StoredFile {
  id: string;
  sha256: string;
  mediaType: string;
  /** The random part of the link. */
  secret: string;
  expiresAt: number;
}

const COLUMNS = "id, sha256, media_type AS mediaType, secret, expires_at AS expiresAt";

export class MediaStore {
  readonly #db: Database;
  readonly #folder: string;

  constructor(db: Database, folder: string) {
    this.#db = db;
    this.#folder = folder;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#removeOld();
  }

  find(accountId: number, sha256: string): StoredFile | undefined {
    return this.#db.row<StoredFile>(
      `SELECT ${COLUMNS} FROM media WHERE account_id = ? AND sha256 = ? AND expires_at > ?`,
      accountId,
      sha256,
      Date.now(),
    );
  }

  add(accountId: number, sha256: string, mediaType: string, bytes: Buffer): StoredFile {
    this.#removeOld();
    const known = this.find(accountId, sha256);
    if (known) return known;
    const file = {
      id: randomUUID(),
      sha256,
      mediaType,
      secret: randomBytes(24).toString("hex"),
      expiresAt: Date.now() + KEPT_MS,
    };
    writeFileSync(join(this.#folder, file.id), bytes, { mode: 0o600 });
    this.#db.run(
      "INSERT INTO media (id, account_id, sha256, media_type, secret, expires_at) VALUES (?, ?, ?, ?, ?, ?)",
      file.id,
      accountId,
      sha256,
      mediaType,
      file.secret,
      file.expiresAt,
    );
    return file;
  }

  /** Parses a request's body and replaces links by the pictures. Most requests contain none. */
  insertPictures(accountId: number, body: unknown, text: string): unknown {
    return text.includes(LINK_HOST) ? this.#insert(accountId, body) : body;
  }

  #insert(accountId: number, body: unknown): unknown {
    if (Array.isArray(body)) return body.map((item) => this.#insert(accountId, item));
    if (typeof body !== "object" || body === null) return body;
    const record = body as Record<string, unknown>;
    if (record.type === "url" && isLink(record.url)) {
      const { mediaType, data } = this.#open(accountId, record.url);
      return { type: "base64", media_type: mediaType, data };
    }
    return Object.fromEntries(
      Object.entries(record).map(([name, value]) => {
        if ((name !== "url" && name !== "image_url") || !isLink(value)) {
          return [name, this.#insert(accountId, value)];
        }
        const { mediaType, data } = this.#open(accountId, value);
        return [name, `data:${mediaType};base64,${data}`];
      }),
    );
  }

  /** The file behind a link of this account. Undefined if it isn't such a link, or has expired. */
  openLink(accountId: number, link: string): { mediaType: string; bytes: Buffer<ArrayBuffer> } | undefined {
    if (!isLink(link)) return undefined;
    const file = this.#db.row<StoredFile>(
      `SELECT ${COLUMNS} FROM media WHERE account_id = ? AND secret = ? AND expires_at > ?`,
      accountId,
      link.slice(LINK_START.length),
      Date.now(),
    );
    return file && { mediaType: file.mediaType, bytes: readFileSync(join(this.#folder, file.id)) };
  }

  #open(accountId: number, link: string): { mediaType: string; data: string } {
    const file = this.openLink(accountId, link);
    if (!file) throw new ServiceError(400, "图片链接无效或已过期，请重新发送图片");
    return { mediaType: file.mediaType, data: file.bytes.toString("base64") };
  }

  /** Also removes the files of deleted accounts. */
  #removeOld(): void {
    this.#db.run("DELETE FROM media WHERE expires_at <= ?", Date.now());
    const kept = new Set(this.#db.rows<{ id: string }>("SELECT id FROM media").map(({ id }) => id));
    for (const name of readdirSync(this.#folder)) if (!kept.has(name)) rmSync(join(this.#folder, name));
  }
}

function isLink(value: unknown): value is string {
  return typeof value === "string" && value.startsWith(LINK_START);
}

export function createMediaRoutes(db: Database, store: MediaStore): Routes {
  return {
    [`POST ${GATEWAY_PATH}/media/resolve`]: async (call) => {
      const { accountId } = findPermit(db, call);
      const { sha256 } = await readBody(call, z.object({ sha256: digestSchema }));
      const file = store.find(accountId, sha256);
      if (!file) throw new ServiceError(404, "没有这个文件，请上传");
      return describe(file);
    },
    [`PUT ${GATEWAY_PATH}/media/assets/:sha256`]: async (call) => {
      const { accountId } = findPermit(db, call);
      const mediaType = call.request.headers["content-type"] ?? "";
      if (!/^(?:image|video)\/[\w.+-]+$/.test(mediaType)) throw new ServiceError(415, "只接受图片和视频");
      const bytes = await readBytes(call);
      const sha256 = createHash("sha256").update(bytes).digest("hex");
      if (sha256 !== call.params.sha256) throw new ServiceError(422, "文件内容与摘要不符，请重新上传");
      return describe(store.add(accountId, sha256, mediaType, bytes));
    },
  };
}

function describe({ id, sha256, secret, expiresAt }: StoredFile) {
  return {
    id,
    sha256,
    expires_at: new Date(expiresAt).toISOString(),
    url: LINK_START + secret,
    url_expires_at: Math.floor(expiresAt / 1000),
  };
}
