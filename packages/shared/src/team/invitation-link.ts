// An invitation link after parsing. It stands alone because it is the one team record that the core of every edition uses.
import * as z from "zod";
import { text, uuidSchema } from "./fields.ts";

export const velmoraMvpInvitationDeepLinkSchema = z.strictObject({ token: text(32, 4096), companyId: uuidSchema });
export type VelmoraMvpInvitationDeepLink = z.output<typeof velmoraMvpInvitationDeepLinkSchema>;
