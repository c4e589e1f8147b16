// What a second start says, whose arguments the running program has got.
import { tellPerson } from "../../host/tell-person.ts";

const IS_WINDOWS = process.platform === "win32";
const ALREADY_RUNNING = `[启动] 已有Velmora进程持有单实例锁，本次启动将退出。
  如果窗口未出现，可能旧进程已卡死。请${IS_WINDOWS ? "在任务管理器中结束 node.exe" : "运行 `killall Velmora`"} 后重试。`;

export function tellOfRunningProgram(): void {
  console.warn(ALREADY_RUNNING);
  const end = IS_WINDOWS ? "end node.exe in the Task Manager" : "run `killall Velmora`";
  tellPerson(`Velmora runs already; its window comes to the front. If none appears, ${end} first.`);
}
