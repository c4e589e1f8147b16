// What may be done with a team project at each stage of its life. An agent runs in a project's workspace only while the
// project's work may change.

export interface ProjectLifecycleCapabilities {
  readonly canConfigureProject: boolean;
  readonly canManagePlanning: boolean;
  readonly canMutateProjectWork: boolean;
  readonly canConsultAgent: boolean;
  /** In which direction the cloud's copy of the workspace is kept in step with the local one. */
  readonly workspaceSyncMode: "DISABLED" | "READ_WRITE" | "DOWNLOAD_ONLY" | "STOPPED";
}

const beingPlanned: ProjectLifecycleCapabilities = Object.freeze({
  canConfigureProject: true,
  canManagePlanning: true,
  canMutateProjectWork: false,
  canConsultAgent: false,
  workspaceSyncMode: "DISABLED",
});

const underWay: ProjectLifecycleCapabilities = Object.freeze({
  canConfigureProject: true,
  canManagePlanning: true,
  canMutateProjectWork: true,
  canConsultAgent: true,
  workspaceSyncMode: "READ_WRITE",
});

const atRest: ProjectLifecycleCapabilities = Object.freeze({
  canConfigureProject: false,
  canManagePlanning: false,
  canMutateProjectWork: false,
  canConsultAgent: true,
  workspaceSyncMode: "DOWNLOAD_ONLY",
});

const putAway: ProjectLifecycleCapabilities = Object.freeze({
  canConfigureProject: false,
  canManagePlanning: false,
  canMutateProjectWork: false,
  canConsultAgent: false,
  workspaceSyncMode: "STOPPED",
});

const capabilitiesByStatus: ReadonlyMap<string, ProjectLifecycleCapabilities> = new Map([
  ["DRAFT", beingPlanned],
  ["PENDING_APPROVAL", beingPlanned],
  ["ACTIVE", underWay],
  ["PAUSED", atRest],
  ["COMPLETED", atRest],
  ["ARCHIVED", putAway],
]);

/** Undefined for a text that is no project status. */
export function projectLifecycleCapabilities(status: string): ProjectLifecycleCapabilities | undefined {
  return capabilitiesByStatus.get(status);
}
