import type { FileAnswer, LocalFiles } from "../host.ts";

export interface FakeFiles extends LocalFiles {
  /** Asks for an address as a page would: "velmora-file://…" or what `toPage` made of it. */
  request(url: string): Promise<FileAnswer>;
}

export function createFakeFiles(): FakeFiles {
  let answer: ((address: string) => Promise<FileAnswer>) | null = null;
  const files: FakeFiles = {
    toPage: (url) => url.replace(/^velmora-file:\/\/([^/]+)/, "http://$1-velmora-file.localhost"),
    fromPage: (url) => url.replace(/^http:\/\/([^/]+)-velmora-file\.localhost/, "velmora-file://$1"),
    serve(next) {
      answer = next;
    },
    async request(url) {
      return answer ? answer(files.fromPage(url)) : { status: 404 };
    },
  };
  return files;
}
