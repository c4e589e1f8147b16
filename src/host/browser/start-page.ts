// The first page of a new browser. It isn't loaded from a server, so that it appears at once.

export interface WindowLook {
  title?: string;
  /** Colour of the window until its page has loaded. */
  background?: string;
}

const START = "data:text/html;part=start,";

export function startPage({ title = "", background = "" }: WindowLook): string {
  return START + encodeURIComponent(`<!doctype html><html style="background:${background}"><title>${title}</title>`);
}

export function isStartPage(url: string): boolean {
  return url.startsWith(START);
}
