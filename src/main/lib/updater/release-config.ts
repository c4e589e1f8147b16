// The settings of a build. They are set when a release is made, and empty when the program runs from its sources.
import stored from "../../release-config.json" with { type: "json" };

export interface ReleaseConfig {
  /** The address of "latest.json". */
  feedUrl: string;
  /** An Ed25519 key in PEM format. */
  publicKey: string;
  /** The page where people can download the program themselves. */
  downloadUrl: string;
  /** SHA-1 hashes of the roots of the maker's own signing certificates. */
  trustedRoots: string[];
}

export const RELEASE_CONFIG: ReleaseConfig = stored;
