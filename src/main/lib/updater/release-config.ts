// The settings of a build. The command that makes a release fills them; in a checkout they are empty.
import stored from "../../release-config.json" with { type: "json" };

export interface ReleaseConfig {
  /** The address of "latest.json". */
  feedUrl: string;
  /** Ed25519, in PEM form. */
  publicKey: string;
  /** Where people get an archive by hand. */
  downloadUrl: string;
  /** SHA-1 hashes of the roots of the maker's own signing certificates. */
  trustedRoots: string[];
}

export const RELEASE_CONFIG: ReleaseConfig = stored;
