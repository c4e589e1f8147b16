import { expect, test } from "vitest";
import { startProgram } from "../program.ts";
import { launchApp } from "./index.ts";

test("every request of the team edition is rejected immediately, with the name of its channel", async () => {
  await using app = await launchApp();
  const { sizes, outcomes } = await app.page.evaluate(async () => {
    const groups = [pageBridge.velmoraMvp, pageBridge.kestrun, pageBridge.velmoraWorkspaceSync];
    const file = new File(["a"], "a.png", { type: "image/png" });
    const calls = groups
      .flatMap((group) => Object.entries(group) as [string, (argument: unknown) => Promise<unknown>][])
      .filter(([name]) => !/^on[A-Z]|[iI]ssueReport/.test(name))
      .map(([name, call]) =>
        call(name === "uploadAvatarFile" ? file : { file: name === "uploadDroppedFile" ? file : 0 }),
      );
    return {
      sizes: groups.map((group) => Object.keys(group).length),
      outcomes: await Promise.all(calls.map((call) => call.then(() => "answered", String))),
    };
  });
  expect(sizes).toEqual([133, 38, 10]);
  const named = outcomes.map((outcome) => /(?:velmora|kestrun)[\w:-]+/.exec(outcome)?.[0]);
  expect(named).not.toContain(undefined);
  expect(new Set(named).size).toBe(166);
});

test("the page receives an invitation link from a second start of the program", async () => {
  await using app = await launchApp();
  const invitation = { token: "t".repeat(32), companyId: "3f0c2b1e-5a4d-4c8e-9b7a-1d2e3f4a5b6c" };
  const heard = await app.page.evaluateHandle(() => ({
    link: new Promise((resolve) => pageBridge.velmoraMvp.onInvitationLink(resolve)),
  }));
  startProgram({
    home: app.dataRoot,
    args: [`velmora://invite?token=${invitation.token}&company_id=${invitation.companyId}`],
  });
  expect(await heard.evaluate(({ link }) => link)).toEqual(invitation);
});
