// Converts the link of a video to the URL with which it can be embedded.
import { BOT_LINKS } from "@velmora/shared/config/bot-addresses.ts";

export interface VideoEmbed {
  kind: "frame" | "video";
  url: string;
}

const BILIBILI_PAGE = /bilibili\.com\/(?:[^?#]*\/)?video\/(BV[0-9A-Za-z]+)/;
const YOUTUBE_PAGE = /(?:youtube\.com\/(?:watch\?(?:[^#]*&)?v=|shorts\/)|youtu\.be\/)([\w-]{6,})/;
const PLAYER = /\/\/(?:b23\.tv|player\.bilibili\.com)\/|youtube\.com\/embed\//;
const VIDEO_FILE = /^[^?]*\.(?:mp4|webm|m3u8)(?:\?|$)/i;

export function resolveDemoVideoEmbed(link: string): VideoEmbed | undefined {
  const url = link.trim();
  if (!url) return undefined;
  const bvid = BILIBILI_PAGE.exec(url)?.[1];
  if (bvid) {
    const page = /[?&]p=(\d+)/.exec(url)?.[1];
    const query = new URLSearchParams({ bvid, autoplay: "0", high_quality: "1", danmaku: "0", ...(page && { page }) });
    return { kind: "frame", url: `${BOT_LINKS.bilibiliPlayer}?${query}` };
  }
  const youtubeId = YOUTUBE_PAGE.exec(url)?.[1];
  if (youtubeId) return { kind: "frame", url: BOT_LINKS.youtubePlayer + youtubeId };
  return { kind: VIDEO_FILE.test(url) && !PLAYER.test(url) ? "video" : "frame", url };
}
