// How the workbench addresses and shows its user.

export interface UserProfile {
  userName: string;
  /** An emoji, or an image as a data address. */
  avatar: string;
}

export const DEFAULT_USER_NAME = "用户";
export const DEFAULT_USER_AVATAR = "\u{1F9D1}\u200D\u{1F4BB}";
