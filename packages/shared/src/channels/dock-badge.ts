// The number on the program's icon.

export const DOCK_BADGE_IPC_CHANNELS = {
  SET_COUNT: "dock-badge:set-count",
} as const;

export interface DockBadgeRequests {
  "dock-badge:set-count": { args: [count: number]; reply: boolean };
}
