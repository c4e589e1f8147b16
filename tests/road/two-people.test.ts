// Two people, one after the other, on the same machine.
import { expect } from "vitest";
import { signIn, signInAgain, signOut } from "../app/index.ts";
import { story } from "./story.ts";

story("each person finds their own work, and only that", async ({ app, lin, moment }) => {
  const isShown = async (text: string) => (await app.page.locator("body").innerText()).includes(text);
  await app.service.script({ text: "记下了。" }, { text: "好的。" });
  await lin.say("林的秘密");
  await lin.message("assistant", "记下了。").waitFor();

  await signOut(app);
  await moment("signed-out");
  await signIn(app, "wang");
  const wang = lin;
  await wang.say("王的工作");
  await wang.message("assistant", "好的。").waitFor();
  await moment("second-person");
  expect(await isShown("林的秘密")).toBe(false);
  expect(await app.service.toldToModel()).toMatch(/^(?!.*林的秘密).*王的工作/);

  await signOut(app);
  await signInAgain(app, "lin");
  await lin.message("assistant", "记下了。").waitFor();
  expect(await isShown("王的工作")).toBe(false);
});
