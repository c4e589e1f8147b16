import { useState } from "react";
import { PreviewNote } from "./preview-note.tsx";

interface VideoBodyProps {
  src: string;
  name: string;
  /** The message if the browser can't play the video. */
  problem: string;
}

export function VideoBody({ src, name, problem }: VideoBodyProps) {
  const [isPlayable, setPlayable] = useState(true);
  if (!isPlayable) return <PreviewNote>{problem}</PreviewNote>;
  return (
    // biome-ignore lint/a11y/useMediaCaption: the person's own videos have no captions
    <video
      src={src}
      aria-label={name}
      controls
      preload="metadata"
      // Keeps the controls above the guide's button.
      className="size-full bg-[#000] object-contain pb-corner"
      onError={() => setPlayable(false)}
      // If the browser only supports part of the format, it plays the sound without a picture.
      onLoadedMetadata={({ currentTarget }) => setPlayable(currentTarget.videoWidth > 0)}
    />
  );
}
