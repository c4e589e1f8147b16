// Links by which a team invites a person. The desktop hands them to the program as an argument.
import { VELMORA_MVP_INVITATION_LINK_EVENT } from "@velmora/shared/channels/index.ts";
import * as z from "zod";
import type { StartContext } from "./start-context.ts";

const invitationSchema = z.strictObject({ token: z.string().min(32).max(4096), company_id: z.guid() });

export interface Invitation {
  token: string;
  companyId: string;
}

export function parseVelmoraInvitationDeepLink(text: string): Invitation | null {
  const url = URL.parse(text);
  if (url?.protocol !== "velmora:" || url.host !== "invite") return null;
  const names = [...new Set(url.searchParams.keys())];
  const { data } = invitationSchema.safeParse(
    Object.fromEntries(names.map((name) => [name, url.searchParams.get(name)])),
  );
  return data ? { token: data.token, companyId: data.company_id } : null;
}

/** Hands the first invitation among the arguments of a start to the main window's page, once that has loaded. */
export async function openInvitation(args: readonly string[], { mainWindow }: StartContext): Promise<void> {
  const invitation = args.map(parseVelmoraInvitationDeepLink).find((link) => link !== null);
  if (invitation) await mainWindow.send(VELMORA_MVP_INVITATION_LINK_EVENT, invitation);
}
