import { expect, test } from "vitest";
import { parseVelmoraInvitationDeepLink } from "./invitation-link.ts";

const TOKEN = "t".repeat(32);
const COMPANY = "6f9619ff-8b86-4011-b42d-00c04fc964ff";

test.each([
  [`velmora://invite?token=${TOKEN}&company_id=${COMPANY}`, { token: TOKEN, companyId: COMPANY }],
  [`velmora://invite?token=${TOKEN}&company_id=${COMPANY}&x=1`, null],
  [`velmora://invite?token=${TOKEN.slice(1)}&company_id=${COMPANY}`, null],
  [`velmora://invite?token=${TOKEN}&company_id=1`, null],
  [`https://invite?token=${TOKEN}&company_id=${COMPANY}`, null],
  [`velmora://other?token=${TOKEN}&company_id=${COMPANY}`, null],
  ["a file.txt", null],
])("%s", async (link, invitation) => {
  expect(await parseVelmoraInvitationDeepLink(link)).toEqual(invitation);
});
