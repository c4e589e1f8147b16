// How an MCP server is named to a model. Its arguments and its address often hold passwords and keys.

export function originOf(address: string): string {
  return URL.parse(address)?.origin ?? "（网址格式无法解析）";
}

/** Some people write the whole line into the field of the command. */
export function commandWithoutArguments(command: string): string {
  return command.trim().split(/\s/)[0]!;
}
