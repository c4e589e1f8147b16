// The account that offers the models, for the core. The account itself belongs to a higher layer, so it is passed in
// when it opens.
import type { ModelAccount } from "@velmora/shared/types/personal.ts";

let opened: ModelAccount | undefined;

export function setModelAccount(account: ModelAccount | undefined): void {
  opened = account;
}

/** Undefined until the account has opened. */
export const getModelAccount = () => opened;

/** For a run. Fails if there is no account. */
export async function authorizeOfficialModel(...use: Parameters<ModelAccount["authorize"]>): Promise<string> {
  if (!opened) throw new Error("个人账号尚未就绪，请重新登录");
  return opened.authorize(...use);
}
