import { expect, test } from "vitest";
import { extractZhipuCodingTeamApiToken, parseZhipuTeamCredentials } from "./zhipu-credentials.ts";

test.each([
  ["API_KEY=k1;org=o1;api-key=", { apiKey: "k1", organization: "o1" }],
  [" token = a=b \n\n Big-Model_Project=p ", { apiKey: "a=b", project: "p" }],
  ['{"auth": "k2", "apiKey": " ", "organization": 7}', { apiKey: "k2" }],
  ["token=", undefined],
  ["=k3", undefined],
  ['{"apiKey": "k4"', undefined],
])("%j", (text, expected) => {
  expect(parseZhipuTeamCredentials(text)).toEqual(expected);
});

test("a text that is no team credential is the key itself", () => {
  expect(extractZhipuCodingTeamApiToken(" {k5 ")).toBe("{k5");
  expect(extractZhipuCodingTeamApiToken("api-key: x\napi-key=k6")).toBe("k6");
  expect(extractZhipuCodingTeamApiToken("  ")).toBe("  ");
});
