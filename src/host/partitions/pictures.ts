// The connections to the pictures in windows. A window shows one view at a time, and only input from that window is
// passed to the view.
import type { Channel, HostWindow } from "../host.ts";
import { type FromPicture, PICTURE_CHANNEL, type ToPicture } from "./picture-messages.ts";

export interface Watcher {
  onMessage(message: FromPicture): void;
  /** Called if the window shows another view now, or was closed. */
  onLost(): void;
}

export interface Picture {
  readonly window: HostWindow;
  send(message: ToPicture): void;
  release(): void;
}

export interface Pictures {
  claim(window: HostWindow, watcher: Watcher): Picture;
}

export function createPictures(channel: Pick<Channel, "on">): Pictures {
  const watchers = new Map<HostWindow, Watcher>();
  channel.on(PICTURE_CHANNEL, ({ window }, value) => {
    const message = value as FromPicture;
    if (message.kind === "fresh") watchers.get(window)?.onLost();
    else watchers.get(window)?.onMessage(message);
  });

  return {
    claim(window, watcher) {
      watchers.get(window)?.onLost();
      watchers.set(window, watcher);
      const offs = [window.page.on("closed", watcher.onLost), window.page.on("gone", watcher.onLost)];
      const send = (message: ToPicture) => window.page.send(PICTURE_CHANNEL, message);
      return {
        window,
        send,
        release() {
          for (const off of offs) off();
          watchers.delete(window);
          send({ kind: "hide" });
        },
      };
    },
  };
}
