// Host names of the program's own pages. They mean this computer in every Chromium, and a driven browser maps them to the
// server's port, so that a page's origin, and with it its storage, stays the same at every start.

export const APP_HOST = "velmora-app.localhost";
export const FILE_HOST_ENDING = ".velmora-file.localhost";

/** "localhost:1234" as its name and ":1234"; the second is empty without a port. */
export function splitHost(host: string): [name: string, port: string] {
  const colon = host.lastIndexOf(":");
  return colon < 0 ? [host, ""] : [host.slice(0, colon), host.slice(colon)];
}
