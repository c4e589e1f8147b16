// Numbers that stand in the messages of the WeChat bot protocol.

/** `type` of an entry of `item_list`. */
export const WECHAT_ITEM_TYPE = { TEXT: 1, IMAGE: 2, VOICE: 3, FILE: 4, VIDEO: 5 } as const;

/** `message_type`: who wrote the message. */
export const WECHAT_MESSAGE_TYPE = { USER: 1, BOT: 2 } as const;

/** `message_state`. Only finished messages are acted on. */
export const WECHAT_MESSAGE_STATE = { NEW: 0, GENERATING: 1, FINISH: 2 } as const;

/** Version 2.4.9 of the protocol, as one number. */
const CLIENT_VERSION = 2 * 65_536 + 4 * 256 + 9;

/** For every request. Without a version, the phone asks to upgrade WeChat instead of connecting. */
export const WECHAT_CLIENT_HEADERS = { "iLink-App-Id": "bot", "iLink-App-ClientVersion": String(CLIENT_VERSION) };
