import type { PersonalRequest, PersonalSuccess } from "@velmora/shared/channels/personal.ts";
import { explainRefusal } from "../../rules/errors.ts";

/**
 * For pages that show the result of a request themselves. If the account service refuses, throws an error with its
 * message or with `fallback`.
 */
export async function askAccount(request: PersonalRequest, fallback: string): Promise<PersonalSuccess> {
  const reply = await personalAPI.request(request);
  if (!reply.ok) throw new Error(explainRefusal(reply.error) || fallback);
  return reply;
}

/** Returns one member of the response. Throws an error if it is missing. */
export async function readAccount<Member extends keyof PersonalSuccess>(
  request: PersonalRequest,
  member: Member,
  fallback: string,
): Promise<NonNullable<PersonalSuccess[Member]>> {
  const value = (await askAccount(request, fallback))[member];
  if (value == null) throw new Error(fallback);
  return value;
}
