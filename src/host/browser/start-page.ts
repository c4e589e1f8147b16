// The address with which a browser starts. It is never answered: the window waits, with its process ready for one of our
// pages, until the core sends it there.
import { HOST_PATH } from "../bridge/messages.ts";

export const START_PATH = `${HOST_PATH}/start`;
