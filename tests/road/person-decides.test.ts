// The person decides: about a plan, about a question, and about what a tool may do. The demonstration plays the agent.
import { story } from "./story.ts";

story("a plan is refused with a reason, then approved; a question is answered by keyboard", async ({ app, lin }) => {
  await lin.button("完全自动").click();
  await lin.say("制定计划");
  await lin.message("assistant", "计划分三步").waitFor();
  await lin.say("同意");
  await lin.sees("工作等你确认", "制定计划");
  await app.page.getByRole("button", { name: "提供修改意见" }).click();
  await app.page.getByLabel("修改意见").fill("先写测试");
  await lin.button("发送").click();
  await lin.message("assistant", "先写测试").waitFor();

  await lin.say("同意");
  await app.page.getByRole("button", { name: "批准并完全自动执行" }).click();
  await lin.message("assistant", "计划已获批准").waitFor();
  await lin.button("完全自动").waitFor();

  await lin.say("问我一个问题");
  await app.page.getByText("接下来想看什么？").waitFor();
  for (const key of ["ArrowDown", "Enter"]) await app.page.keyboard.press(key);
  await lin.message("assistant", "当前文件夹里有这些").waitFor();
});
