// Manages the driver: loads it when it is first needed, reports whether it can be used here, and starts a new one if it
// has ended.
import type { ComputerUseStatus } from "@velmora/shared/types/computer-use.ts";
import {
  type ComputerUseDriverResult,
  type DriverArguments,
  type DriverModule,
  type DriverTool,
  inModelWords,
} from "./driver.ts";
import { initialStatus } from "./status.ts";

const MISSING_PERMISSIONS =
  "请在系统设置 → 隐私与安全性中为当前安装的Velmora开启屏幕录制与辅助功能。若已开启，请先保存工作，再按 ⌘Q 完全退出Velmora后重新打开；关闭窗口不会退出应用。";
const NOT_LOADED = "电脑操作组件未能加载，请重新安装Velmora";
const GRANTED = { accessibility: true, screenRecording: true };

export interface DriverNeeds {
  platform: NodeJS.Platform;
  loadModule(): Promise<DriverModule>;
  /** For tests of the pages: reports the permissions as granted, without asking the system. */
  assumesPermissions?: boolean;
}

interface Loaded {
  module: Promise<DriverModule>;
  /** The same module, after its driver was created. */
  driver?: Promise<DriverModule>;
}

export class DriverService {
  readonly #needs: DriverNeeds;
  #loaded: Loaded | undefined;
  #version: string | undefined;
  #status: ComputerUseStatus;

  constructor(needs: DriverNeeds) {
    this.#needs = needs;
    this.#status = initialStatus(needs.platform);
  }

  get cachedStatus(): ComputerUseStatus {
    return this.#status;
  }

  async getStatus(): Promise<ComputerUseStatus> {
    const { supported, platform } = this.#status;
    if (supported) this.#status = { supported, platform, ...(await this.#checkSystem()) };
    return this.#status;
  }

  async requestPermissions(): Promise<ComputerUseStatus> {
    const { platform, assumesPermissions } = this.#needs;
    if (!this.#status.supported) return this.#status;
    try {
      if (platform === "darwin" && !assumesPermissions) await (await this.#load().module).requestPermissions();
      await this.#getDriver();
    } catch (error) {
      // Only logged, since the status tells the person.
      console.warn("[电脑操作] 请求权限失败:", error);
    }
    return this.getStatus();
  }

  /**
   * Starts the driver's session first, so that it can also be called after `endSession`. If the driver refuses, the
   * error has its text.
   */
  async call(tool: DriverTool, args: DriverArguments, signal?: AbortSignal): Promise<ComputerUseDriverResult> {
    const driver = await this.#getDriver();
    signal?.throwIfAborted();
    const started = await driver.callTool("start_session", { session: args.session }, signal);
    if (started.isError) throw new Error(started.text || "无法重新开始电脑操作");
    signal?.throwIfAborted();
    return unlessRefused(tool, await driver.callTool(tool, args, signal));
  }

  /** Doesn't start a driver. If the driver has ended, so has its session. */
  async endSession(session: string, signal?: AbortSignal): Promise<void> {
    const loaded = this.#loaded;
    try {
      const driver = await loaded?.driver;
      if (driver) unlessRefused("end_session", await driver.callTool("end_session", { session }, signal));
    } catch (error) {
      if (loaded === this.#loaded) throw error;
    }
  }

  /** Never fails. */
  async shutdown(): Promise<void> {
    const loaded = this.#loaded;
    this.#loaded = undefined;
    // A failure was reported when the driver was needed. It is given up in any case.
    await loaded?.module.then((module) => module.shutdown()).catch(() => {});
  }

  async #checkSystem(): Promise<Omit<ComputerUseStatus, "supported" | "platform">> {
    const isMac = this.#needs.platform === "darwin";
    let permissions = GRANTED;
    if (!this.#needs.assumesPermissions) {
      try {
        const module = await this.#load().module;
        if (isMac) permissions = await module.readPermissions();
      } catch (error) {
        console.error("[电脑操作] 组件加载失败:", error);
        return { available: false, reason: NOT_LOADED };
      }
    }
    const { accessibility, screenRecording } = permissions;
    const available = accessibility && screenRecording;
    return {
      available,
      ...(!available && { reason: MISSING_PERMISSIONS }),
      ...(isMac && { accessibility, screenRecording }),
      ...(this.#version && { driverVersion: this.#version }),
    };
  }

  #load(): Loaded {
    if (this.#loaded) return this.#loaded;
    const loaded: Loaded = { module: this.#needs.loadModule() };
    const forget = () => {
      if (this.#loaded === loaded) this.#loaded = undefined;
    };
    loaded.module.then((module) => module.ended.then(forget), forget);
    this.#loaded = loaded;
    return loaded;
  }

  #getDriver(): Promise<DriverModule> {
    const loaded = this.#load();
    loaded.driver ??= loaded.module.then(async (module) => {
      try {
        this.#version = await module.createDriver();
        return module;
      } catch (error) {
        if (this.#loaded === loaded) await this.shutdown();
        throw error;
      }
    });
    return loaded.driver;
  }
}

function unlessRefused(tool: DriverTool, result: ComputerUseDriverResult): ComputerUseDriverResult {
  if (result.isError) throw new Error(inModelWords(result.text || result.errorCode || `电脑操作失败：${tool}`));
  return result;
}
