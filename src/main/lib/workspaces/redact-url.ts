// Addresses of MCP servers often hold passwords and keys, and they are shown to people, models and logs.

/** The address without user name, password, query and fragment. One that has none of them stays as it is written. */
export function redactUrl(address: string): string {
  let url: URL;
  try {
    url = new URL(address);
  } catch {
    return "（网址格式无法解析）";
  }
  const { username, password, search, hash } = url;
  if (!username && !password && !search && !hash) return address;
  Object.assign(url, { username: "", password: "", search: "", hash: "" });
  return search ? `${url}?…` : `${url}`;
}
