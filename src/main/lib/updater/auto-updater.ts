// Looks for new versions, by the clock and on request, and keeps the one status that pages show.
import type { UpdateStatus } from "@velmora/shared/types/updater.ts";
import type { Release, UpdateClient } from "./update-client.ts";
import type { InstallMode } from "./update-install-policy.ts";
import { failedStartStatus, manualUpdateUrl, resolveUpdateErrorStatus } from "./update-status-policy.ts";
import { createUpdaterLogger, type UpdaterLogger } from "./updater-log.ts";

const FIRST_CHECK_MS = 10_000;
const CHECK_INTERVAL_MS = 4 * 60 * 60_000;
const PROGRESS_INTERVAL_MS = 250;

export interface UpdaterNeeds {
  installMode: InstallMode;
  automaticChecks: boolean;
  /** The version from which this start has come back, because it did not start. */
  failedVersion?: string;
  log: UpdaterLogger;
  loadClient(): Promise<UpdateClient>;
  onStatus(status: UpdateStatus): void;
  /** Quits in order, and has that version started. */
  switchTo(version: string): void;
}

/** Absent in a checkout, which has nothing to update. */
let needs: UpdaterNeeds | undefined;
let status: UpdateStatus = { status: "idle" };
let pending: Release | undefined;
let checking: Promise<void> | undefined;
let timers: NodeJS.Timeout[] = [];

export function initAutoUpdater(given: UpdaterNeeds): void {
  const { installMode, automaticChecks, failedVersion, log } = given;
  needs = given;
  pending = undefined;
  setStatus(failedVersion ? failedStartStatus(failedVersion) : { status: "idle" });
  const check = (why: string) => () => {
    log.info(why);
    void checkForUpdates();
  };
  if (automaticChecks) {
    timers = [
      setTimeout(check("首次自动检查更新"), FIRST_CHECK_MS),
      setInterval(check("定时自动检查更新"), CHECK_INTERVAL_MS),
    ];
  }
  log.info(
    `自动更新模块已初始化（${installMode === "automatic" ? "自动下载，确认后安装" : "检查新版本，手动下载安装"}）`,
  );
}

export function cleanupUpdater(): void {
  for (const timer of timers.splice(0)) clearTimeout(timer);
}

export function getUpdateStatus(): UpdateStatus {
  return status;
}

/** Resolves when it is known whether there is a new version; its download goes on. Never fails. */
export async function checkForUpdates(): Promise<void> {
  const isBeginning = status.status === "available" && status.installMode === "automatic";
  if (isBeginning || status.status === "downloading" || status.status === "downloaded") {
    (needs?.log ?? createUpdaterLogger()).info("跳过检查：已在下载中或已下载完成");
  } else if (!needs) {
    setStatus({ status: "error", error: "请使用已安装的正式版本检查更新。" });
  } else {
    checking ??= check(needs).finally(() => {
      checking = undefined;
    });
    await checking;
  }
}

export function quitAndInstall(): void {
  if (status.status !== "downloaded") return;
  const { version } = status;
  // The page gets its answer first.
  setImmediate(() => needs?.switchTo(version));
}

async function check({ log, loadClient, installMode }: UpdaterNeeds): Promise<void> {
  log.info("正在检查更新...");
  setStatus({ status: "checking" });
  try {
    pending = (await (await loadClient()).check()) ?? undefined;
  } catch (error) {
    log.error("检查更新失败:", error);
    setStatus(
      pending?.hasFailed
        ? failedStartStatus(pending.version)
        : resolveUpdateErrorStatus(pending?.version, pending?.notes),
    );
    return;
  }
  if (!pending) {
    log.info("已是最新版本");
    setStatus({ status: "not-available" });
  } else if (pending.hasFailed) {
    setStatus(failedStartStatus(pending.version));
  } else {
    log.info("发现新版本:", pending.version);
    const downloadUrl = installMode === "manual" && manualUpdateUrl();
    setStatus({ status: "available", ...describe(pending), installMode, ...(downloadUrl && { downloadUrl }) });
    if (installMode === "automatic") void download(pending, log);
  }
}

async function download(release: Release, log: UpdaterLogger): Promise<void> {
  const found = { ...describe(release), installMode: "automatic" } as const;
  let toldAt = Number.NEGATIVE_INFINITY;
  try {
    await release.download((progress) => {
      // The last piece is told too: unpacking takes a while after it.
      if (Date.now() - toldAt < PROGRESS_INTERVAL_MS && progress.transferred < progress.total) return;
      toldAt = Date.now();
      setStatus({ status: "downloading", ...found, progress });
    });
    log.info("下载完成:", release.version);
    setStatus({ status: "downloaded", ...found });
  } catch (error) {
    log.error("更新出错:", error);
    setStatus(resolveUpdateErrorStatus(release.version, release.notes));
  }
}

function describe({ version, notes }: Release): { version: string; releaseNotes?: string } {
  return { version, ...(notes && { releaseNotes: notes }) };
}

function setStatus(next: UpdateStatus): void {
  status = next;
  needs?.onStatus(next);
}
