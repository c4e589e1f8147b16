// Requests about the person's name and picture.
import { getUserProfile, updateUserProfile } from "../lib/settings/user-profile.ts";
import type { Handlers } from "./handlers.ts";

export const userProfileHandlers = (): Handlers<"user-profile:get" | "user-profile:update"> => ({
  "user-profile:get": () => getUserProfile(),
  "user-profile:update": (_from, updates) => updateUserProfile(updates),
});
