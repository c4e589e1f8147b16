export interface DataRoot {
  root: string;
  /** True in an installed build, false under `npm start`. */
  packaged: boolean;
  /** True when `VELMORA_PERSONAL_TEST_HOME` names the folder. */
  test: boolean;
}

/** A test must never touch a person's data, not even through a link. */
export function isOwnTemporaryFolder(folder: string): boolean;

/** Throws when the folder named for a test is not one of its own below the system's temporary folder. */
export function findDataRoot(facts?: { env?: NodeJS.ProcessEnv; home?: string; packaged?: boolean }): DataRoot;
