// Links by which a team invites a person. The desktop hands them to the program as an argument.
import type { VelmoraMvpInvitationDeepLink } from "@velmora/shared/team/invitation-link.ts";
import type { StartContext } from "./start-context.ts";

export async function parseVelmoraInvitationDeepLink(text: string): Promise<VelmoraMvpInvitationDeepLink | null> {
  const url = URL.parse(text);
  if (url?.protocol !== "velmora:" || url.host !== "invite") return null;
  const { searchParams: query } = url;
  if ([...query.keys()].some((name) => name !== "token" && name !== "company_id")) return null;
  // No other start needs a record of the team edition.
  const { velmoraMvpInvitationDeepLinkSchema: schema } = await import("@velmora/shared/team/invitation-link.ts");
  return schema.safeParse({ token: query.get("token"), companyId: query.get("company_id") }).data ?? null;
}

/** Hands the first invitation among the arguments of a start to the main window's page, once that has loaded. */
export async function openInvitation(args: readonly string[], { mainWindow }: StartContext): Promise<void> {
  const invitation = (await Promise.all(args.map(parseVelmoraInvitationDeepLink))).find((link) => link !== null);
  if (invitation) await mainWindow.send("velmora-mvp:invitation-link", invitation);
}
