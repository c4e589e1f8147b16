// Why a type has no schema, and where in it.

export class SchemaRejection extends Error {
  readonly path: string;

  constructor(reason: string, path: string) {
    super(reason);
    this.path = path;
  }

  describe(subject: string): string {
    return `unsupported ${subject}: ${this.message}${this.path === "$" ? "" : ` (at ${this.path})`}`;
  }
}
