// The account that offers the models, as the core knows it: who it is, and what it lets a model be used with. The account itself
// lies above the core, and is put in here when it opens.
import type { ModelAccount } from "@velmora/shared/types/personal.ts";

let opened: ModelAccount | undefined;

export function setModelAccount(account: ModelAccount | undefined): void {
  opened = account;
}

/** Nothing before the account has opened. */
export const getModelAccount = () => opened;

/** For a run, which can't begin without the account. */
export async function authorizeOfficialModel(...use: Parameters<ModelAccount["authorize"]>): Promise<string> {
  if (!opened) throw new Error("个人账号尚未就绪，请重新登录");
  return opened.authorize(...use);
}
