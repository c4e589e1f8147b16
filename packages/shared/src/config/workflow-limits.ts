/** More steps of a run wait until one of these has ended. */
export const WORKFLOW_STEPS_AT_ONCE = 3;
