// The addresses of the chat platforms, and of what their connection pages lead to.

/** Where the bots connect. */
export const BOT_ORIGINS = {
  feishu: "https://open.feishu.cn",
  feishuRegistration: "https://accounts.feishu.cn",
  dingtalk: "https://api.dingtalk.com",
  wechat: "https://ilinkai.weixin.qq.com",
  wechatMedia: "https://novac2c.cdn.weixin.qq.com",
} as const;

/** WeChat's pictures and files are fetched only from hosts whose names end so. */
export const ALLOWED_CDN_HOSTS: readonly string[] = [".weixin.qq.com", ".wechat.com", ".qpic.cn", ".qlogo.cn"];

export const BOT_LINKS = {
  feishuConsole: "https://open.feishu.cn/app",
  larkConsole: "https://open.larksuite.com/app",
  feishuAdmin: "https://feishu.cn/admin",
  dingtalkConsole: "https://open-dev.dingtalk.com",
  feishuCliSource: "https://github.com/larksuite/cli",
  bilibiliPlayer: "https://player.bilibili.com/player.html",
  youtubePlayer: "https://www.youtube.com/embed/",
} as const;
