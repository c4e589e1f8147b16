// Handles links that invite a person to a team. They are passed to the program as an argument.
import type { VelmoraMvpInvitationDeepLink } from "@velmora/shared/team/invitation-link.ts";
import type { StartContext } from "./start-context.ts";

export async function parseVelmoraInvitationDeepLink(text: string): Promise<VelmoraMvpInvitationDeepLink | null> {
  const url = URL.parse(text);
  if (url?.protocol !== "velmora:" || url.host !== "invite") return null;
  const { searchParams: query } = url;
  if ([...query.keys()].some((name) => name !== "token" && name !== "company_id")) return null;
  // Imported here, since no other start needs it.
  const { velmoraMvpInvitationDeepLinkSchema: schema } = await import("@velmora/shared/team/invitation-link.ts");
  return schema.safeParse({ token: query.get("token"), companyId: query.get("company_id") }).data ?? null;
}

/** Sends the first invitation among the arguments to the main window's page. The event waits until that has loaded. */
export async function openInvitation(args: readonly string[], { mainWindow }: StartContext): Promise<void> {
  const invitation = (await Promise.all(args.map(parseVelmoraInvitationDeepLink))).find((link) => link !== null);
  if (invitation) await mainWindow.send("velmora-mvp:invitation-link", invitation);
}
