// How the user is addressed and shown.
import type { UserProfile } from "../types/user-profile.ts";

export const USER_PROFILE_IPC_CHANNELS = {
  GET: "user-profile:get",
  UPDATE: "user-profile:update",
} as const;

export interface UserProfileRequests {
  "user-profile:get": { args: []; reply: UserProfile };
  "user-profile:update": { args: [updates: Partial<UserProfile>]; reply: UserProfile };
}
