// The program's icon.

export const APP_ICON_IPC_CHANNELS = {
  SET: "app-icon:set",
} as const;

export interface AppIconRequests {
  "app-icon:set": { args: [variantId: string]; reply: boolean };
}
