import type { PersonalRequest, PersonalSuccess } from "@velmora/shared/channels/personal.ts";

/** The runtime's own words for a service that is out of reach, or too slow. */
const NO_CONNECTION = ["fetch failed", "The operation was aborted due to timeout"];

/** Every other text is meant for the person already. */
export function explainRefusal(text: string): string {
  return NO_CONNECTION.includes(text) ? "暂时无法连接个人服务" : text;
}

/** For pages that say themselves how a request went. A refusal is thrown with its text, or else with `fallback`. */
export async function askAccount(request: PersonalRequest, fallback: string): Promise<PersonalSuccess> {
  const reply = await personalAPI.request(request);
  if (!reply.ok) throw new Error(explainRefusal(reply.error) || fallback);
  return reply;
}

/** The one member of the reply that the page needs. A reply without it fails like a refusal. */
export async function readAccount<Member extends keyof PersonalSuccess>(
  request: PersonalRequest,
  member: Member,
  fallback: string,
): Promise<NonNullable<PersonalSuccess[Member]>> {
  const value = (await askAccount(request, fallback))[member];
  if (value == null) throw new Error(fallback);
  return value;
}
