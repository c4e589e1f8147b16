// The number on the program's icon.
import { type ByChannel, request } from "./request.ts";

export const DOCK_BADGE_REQUESTS = {
  setDockBadgeCount: request("dock-badge:set-count").as<(count: number) => boolean>(1),
};

export type DockBadgeRequests = ByChannel<typeof DOCK_BADGE_REQUESTS>;
