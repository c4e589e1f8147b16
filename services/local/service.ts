// The personal service on this machine, for people who use the program without a cloud: accounts, model keys, a wallet
// and the gateway to the models. It has the same paths as the cloud's service.

import { chmodSync, existsSync, mkdirSync, realpathSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join, sep } from "node:path";
import { createAccounts } from "./accounts/accounts.ts";
import { Logins } from "./accounts/logins.ts";
import { Database } from "./database.ts";
import { createDemonstration, DEMONSTRATION } from "./demonstration/demonstration.ts";
import { createGeneration } from "./generation/generation.ts";
import { PREPARED_MAKER } from "./generation/prepared-maker.ts";
import { createGuideRoutes } from "./guide/guide.ts";
import { createListener, type Routes } from "./http.ts";
import { type Instance, listenAsInstance, originOf, proofFor } from "./instance.ts";
import { openLog } from "./log.ts";
import { createMemoryRoutes } from "./memory/personal-memory.ts";
import { createGateway, GATEWAY_PATH } from "./models/gateway.ts";
import { createMediaRoutes, MediaStore } from "./models/media.ts";
import { listMissingAbilities } from "./models/missing-abilities.ts";
import { watchOffer } from "./models/model-offer.ts";
import { createWebRoutes, PREPARED_WEB, REAL_WEB } from "./models/web.ts";
import { startPhoneServer } from "./phone/phone-server.ts";
import { createReportRoutes } from "./reports/issue-reports.ts";
import { createTestControl, scriptedModels } from "./test-control.ts";
import { createVoiceRoutes } from "./voice/voice.ts";
import { Ledger } from "./wallet/ledger.ts";
import { createWallet } from "./wallet/wallet.ts";

export interface LocalServiceOptions {
  /** The service's own folder, which is "local-service" in the data root. */
  dataDir: string;
  /** Offers scripted models and the paths below "/test". Only allowed in the system's temporary folder. */
  test?: boolean;
  /** May contain a provider; see `watchOffer`. */
  env?: NodeJS.ProcessEnv;
}

export interface LocalService {
  /** Such as "http://127.0.0.1:20000". */
  origin: string;
  close(): Promise<void>;
}

/**
 * Fails with `AlreadyRunning` if there is already a service for this folder, and otherwise with a text for the person.
 */
export async function startLocalService(options: LocalServiceOptions): Promise<LocalService> {
  const { dataDir, test } = options;
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  if (test && !realpathSync(dataDir).startsWith(realpathSync(tmpdir()) + sep)) {
    throw new Error("测试用的本机服务只能使用系统临时目录");
  }
  // An existing folder may have other permissions.
  chmodSync(dataDir, 0o700);
  const server = createServer();
  const instance = await listenAsInstance(server, dataDir);
  try {
    // Synchronous, so that no request arrives before the handlers are there.
    const service = createService(options, instance);
    server.on("request", service.listen);
    const closePhoneServer = await startPhoneServer(dataDir, service.logins, service.log);
    return {
      origin: originOf(instance),
      async close() {
        // Closed first, so that both ports are free when another process takes over.
        await closePhoneServer();
        const closed = new Promise((resolve) => server.close(resolve));
        server.closeAllConnections();
        await closed;
        await service.close();
      },
    };
  } catch (error) {
    server.close();
    throw error;
  }
}

function createService({ dataDir, test, env = process.env }: LocalServiceOptions, instance: Instance) {
  const modelsFile = join(dataDir, "models.json");
  const db = new Database(join(dataDir, "service.sqlite"), existsSync(join(dataDir, "service.log")));
  const log = openLog(join(dataDir, "service.log"));
  const logins = new Logins(db);
  const accounts = createAccounts(db, logins, log, db.firstOrigin(originOf(instance)));
  const media = new MediaStore(db, join(dataDir, "media"));
  const answerBuiltIn = createDemonstration(modelsFile);
  const offer = watchOffer({ file: modelsFile, env, builtIn: test ? scriptedModels() : [DEMONSTRATION] });
  const wallet: Routes = createWallet({
    db,
    logins,
    signedIn: accounts.signedIn,
    offer: () => models.offer(),
    missingAbilities: () => listMissingAbilities(models.offer(), modelsFile, test ? ["image", "video"] : []),
    gatewayUrl: originOf(instance) + GATEWAY_PATH,
  });
  const control = test ? createTestControl({ db, accounts, wallet, offer, answerBuiltIn }) : undefined;
  const models = control ?? { offer, answerBuiltIn };
  const ledger = new Ledger(db);
  const generation = createGeneration({
    db,
    ledger,
    log,
    media,
    offer: models.offer,
    folder: join(dataDir, "generated"),
    origin: originOf(instance),
    prepared: test ? PREPARED_MAKER : undefined,
  });

  const listener = createListener({
    log,
    host: new URL(originOf(instance)).host,
    intercept: control?.intercept,
    routes: {
      "GET /health": (call) => ({ proof: proofFor(instance, call.query.get("challenge") ?? "") }),
      ...accounts.routes,
      ...wallet,
      ...createMemoryRoutes(db, accounts.signedIn),
      ...createReportRoutes(db, accounts.signedIn, join(dataDir, "reports")),
      ...createGateway({ db, ledger, media, ...models }),
      ...createMediaRoutes(db, media),
      ...createWebRoutes({ db, offer: models.offer, sources: test ? PREPARED_WEB : REAL_WEB }),
      ...createVoiceRoutes({ signedIn: accounts.signedIn, offer, modelsFile }),
      ...generation.routes,
      ...createGuideRoutes({ db, ledger, signedIn: accounts.signedIn, modelsFile, ...models }),
      ...control?.routes,
    },
  });
  log.write("started", { port: instance.port });
  return {
    listen: listener.listen,
    logins,
    log,
    async close() {
      await Promise.all([generation.close(), listener.idle()]);
      log.close();
      db.close();
    },
  };
}
