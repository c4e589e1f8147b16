// The fixed terms of the personal cloud's pictures and videos. The service answers with them, and the tools check them.

export const PICTURE_OFFER = {
  model: "gpt-image-2.6",
  size: "1K",
  quality: "auto",
  priceCny: "0.15",
  maxBytes: 20 * 1024 * 1024,
} as const;

export const VIDEO_OFFER = { model: "minimax-h3", maxSeconds: 15 } as const;

export const VIDEO_RESOLUTIONS = ["480p", "768p", "1080p"] as const;
