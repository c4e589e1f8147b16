export interface DataRoot {
  root: string;
  /** True in an installed build, false under `npm start`. */
  packaged: boolean;
  /** True when `VELMORA_PERSONAL_TEST_HOME` names the folder. */
  test: boolean;
}

/** Throws when the folder named for a test is not one of its own below the system's temporary folder. */
export function findDataRoot(facts?: { env?: NodeJS.ProcessEnv; home?: string; packaged?: boolean }): DataRoot;
