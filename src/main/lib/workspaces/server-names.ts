// Describes an MCP server to a model without its arguments and its path, which often contain passwords and keys.

export function originOf(address: string): string {
  return URL.parse(address)?.origin ?? "（网址格式无法解析）";
}

/** Some people write the whole command line in the field for the command. */
export function commandWithoutArguments(command: string): string {
  return command.trim().split(/\s/)[0]!;
}
