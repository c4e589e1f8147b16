// Reads the credential text of a Zhipu team channel: a JSON object, or entries such as "API_KEY=…; org=…" separated by
// semicolons or line breaks.

export interface ZhipuTeamCredentials {
  apiKey: string;
  organization?: string;
  project?: string;
}

/** The names under which each value may stand, normalised, the preferred one first. */
const ENTRY_NAMES = {
  apiKey: ["apikey", "apitoken", "token", "authorization", "auth", "bearer"],
  organization: ["bigmodelorganization", "organization", "org"],
  project: ["bigmodelproject", "project"],
};

export function parseZhipuTeamCredentials(text: string): ZhipuTeamCredentials | undefined {
  const trimmed = text.trim();
  const entries = new Map<string, string>();
  for (const [name, value] of trimmed.startsWith("{") ? jsonEntries(trimmed) : listEntries(trimmed)) {
    if (typeof value === "string" && value.trim()) entries.set(normalizeZhipuCredentialKey(name), value.trim());
  }
  const first = (names: string[]) => names.map((name) => entries.get(name)).find(Boolean);
  const apiKey = first(ENTRY_NAMES.apiKey);
  if (!apiKey) return undefined;
  return { apiKey, organization: first(ENTRY_NAMES.organization), project: first(ENTRY_NAMES.project) };
}

/** The key alone. A text that is no team credential is taken as the key itself. */
export function extractZhipuCodingTeamApiToken(text: string): string {
  return parseZhipuTeamCredentials(text)?.apiKey ?? (text.trim() || text);
}

/** API_KEY, api-key and apiKey name the same entry. */
export function normalizeZhipuCredentialKey(name: string): string {
  return name.trim().toLowerCase().replace(/[_-]/g, "");
}

function jsonEntries(text: string): [string, unknown][] {
  try {
    return Object.entries(JSON.parse(text));
  } catch {
    // Not a credential record: the caller then takes the text itself as the key.
    return [];
  }
}

function listEntries(text: string): [string, string][] {
  return text
    .split(/[;\r\n]+/)
    .map((piece) => piece.trim())
    .filter((piece) => piece.indexOf("=") > 0)
    .map((piece) => [piece.slice(0, piece.indexOf("=")), piece.slice(piece.indexOf("=") + 1)]);
}
