import type { PersonalRequest, PersonalSuccess } from "@velmora/shared/channels/personal.ts";
import { explainRefusal } from "../../rules/errors.ts";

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
