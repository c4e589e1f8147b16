import type { App } from "../../../tests/app/index.ts";
import { personAt } from "../../../tests/app/person.ts";

/** The next starts open this session again; without one they would open the manual. */
export async function leaveSession(app: App, answer = "你好！"): Promise<void> {
  await app.service.script({ text: answer });
  await personAt(app).say("你好");
  await personAt(app).sees("工作当前未运行", "你好");
}
