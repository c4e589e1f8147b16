import { expect, test } from "vitest";
import { findMarkedProcesses } from "../../scripts/processes.ts";
import { launchApp, signIn } from "./index.ts";
import { personAt } from "./person.ts";

test("an agent process is started while the person is typing, and only runs their message", async () => {
  await using app = await launchApp();
  await signIn(app);
  const lin = personAt(app);
  const agents = async () =>
    (await findMarkedProcesses(`VELMORA_PERSONAL_TEST_HOME=${app.dataRoot}`))
      .filter(({ command }) => command === "Velmora Agent Runtime")
      .map(({ pid }) => pid);
  expect(await agents()).toEqual([]);
  await lin.write("你是哪个进程");
  await expect.poll(agents, { timeout: 20_000 }).toHaveLength(1);
  const [spare] = await agents();

  const command = 'echo "process $PPID of $VELMORA_AGENT_SESSION_ID"';
  await app.service.script({ tools: [{ name: "bash", args: { command } }] }, { text: "说完了" });
  await lin.composer.press("Enter");
  await lin.message("assistant", "说完了").waitFor();
  const [session] = await app.page.evaluate(() => pageBridge.listAgentSessions());
  expect(await app.service.toldToModel()).toContain(`process ${spare} of ${session!.id}`);
  await expect.poll(agents, { timeout: 20_000 }).toEqual([]);
});
