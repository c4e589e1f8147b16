// Creates pictures and videos for agents, on the same paths as the cloud's service.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { Database } from "../database.ts";
import { type Routes, ServiceError } from "../http.ts";
import type { Log } from "../log.ts";
import type { MediaStore } from "../models/media.ts";
import type { ModelOffer } from "../models/model-offer.ts";
import type { Ledger } from "../wallet/ledger.ts";
import { createMaker, type Maker } from "./makers.ts";
import { Orders, WorkOnOrders } from "./orders.ts";
import { createPictureRoutes } from "./pictures.ts";
import { createVideos } from "./videos.ts";

/** Videos are fetched even if nobody asks for them, since providers delete them after some time. */
const FOLLOW_UP_MS = 60_000;
const OFFER_NAMES = { image: "图片", video: "视频" };

export interface GenerationOptions {
  db: Database;
  ledger: Ledger;
  log: Log;
  media: Pick<MediaStore, "openLink">;
  /** The folder for finished files. */
  folder: string;
  /** The service's own address. */
  origin: string;
  offer(): ModelOffer;
  /** Used if there is no provider. */
  prepared?: Maker;
}

/** What the routes for pictures and videos have in common. */
export interface Workshop extends Pick<GenerationOptions, "db" | "media" | "origin" | "offer"> {
  orders: Orders;
  work: WorkOnOrders;
  /** Fails if there is no provider. */
  findMaker(kind: "image" | "video"): Maker;
  /**
   * Aborted when the service ends. A request isn't aborted if its caller disconnects, since the provider would charge
   * for it anyway.
   */
  closing: AbortSignal;
}

export function createGeneration(options: GenerationOptions): { routes: Routes; close(): Promise<void> } {
  const { db, ledger, log, folder, offer, prepared } = options;
  const closing = new AbortController();
  const workshop: Workshop = {
    ...options,
    orders: new Orders(db, ledger, folder),
    work: new WorkOnOrders(),
    closing: closing.signal,
    findMaker(kind) {
      const provider = offer()[kind];
      if (provider) return createMaker(provider, kind);
      if (prepared) return prepared;
      const advice = `请在 models.json 中设置 ${kind}（base_url、api_key 和 model）`;
      throw new ServiceError(503, `没有可用的${OFFER_NAMES[kind]}生成服务。${advice}`);
    },
  };
  const videos = createVideos(workshop);

  async function followUp(): Promise<void> {
    workshop.orders.removeOld();
    await Promise.all(workshop.orders.listInMaking().map(videos.refresh));
  }
  const timer = setInterval(() => {
    followUp().catch((error) => log.write("following up on videos failed", { error: errorMessage(error) }));
  }, FOLLOW_UP_MS).unref();

  return {
    routes: { ...createPictureRoutes(workshop), ...videos.routes },
    close() {
      clearInterval(timer);
      closing.abort();
      return workshop.work.idle();
    },
  };
}
