// A picture in a message. Pictures from the web are loaded directly, those on this computer through the core. A chip
// with the file's name is shown until the picture is there, or if it can't be loaded.
import { decodePercent } from "@velmora/shared/utils/mention-tokens.ts";
import { useAtomValue, useStore } from "jotai";
import { type ComponentProps, useEffect, useState } from "react";
import { workspaceFilesVersionAtom } from "../../state/files.ts";
import { currentAgentSessionAtom, currentAgentSessionIdAtom, workspacesAtom } from "../../state/sessions.ts";
import { isAbsoluteFilePath, isRelativeFileLink } from "../markdown/file-paths.ts";
import { ImagePreviewDialog } from "../pictures/image-preview-dialog.tsx";
import { giveWidth } from "../pictures/picture-width.ts";
import { useBasePaths } from "./base-paths.tsx";
import { FileLinkChip } from "./file-link-chip.tsx";

export function MarkdownImage({ src = "", alt = "" }: Pick<ComponentProps<"img">, "alt"> & { src?: unknown }) {
  const source = decodePercent(String(src));
  const isLocal = isAbsoluteFilePath(source) || isRelativeFileLink(source);
  return isLocal ? (
    <LocalImage source={source} alt={alt} />
  ) : (
    <img src={String(src)} alt={alt} className="max-w-full rounded-lg" />
  );
}

function LocalImage({ source, alt }: { source: string; alt: string }) {
  const [picture, onBroken] = useLocalPicture(source);
  const [isOpen, setIsOpen] = useState(false);
  if (!picture) return <FileLinkChip filePath={source} />;
  const name = alt || "图片";
  return (
    <>
      <button
        type="button"
        aria-label={`放大图片：${name}`}
        className="my-1 block max-w-full cursor-zoom-in rounded-lg"
        onClick={() => setIsOpen(true)}
      >
        <img
          data-local-markdown-image={source}
          src={picture}
          alt={alt}
          className="max-h-105 max-w-full rounded-lg border border-line"
          onLoad={giveWidth}
          onError={onBroken}
        />
      </button>
      <ImagePreviewDialog src={picture} alt={name} open={isOpen} onOpenChange={setIsOpen} />
    </>
  );
}

const MEDIA_TYPES: Record<string, string> = {
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  webp: "image/webp",
  gif: "image/gif",
  svg: "image/svg+xml",
};

/**
 * Returns the picture as a data address, undefined until it is loaded, and a function to call if it can't be displayed.
 */
function useLocalPicture(source: string): [picture: string | undefined, onBroken: () => void] {
  const store = useStore();
  const basePaths = useBasePaths();
  const sessionId = useAtomValue(currentAgentSessionIdAtom) ?? undefined;
  const [loaded, setLoaded] = useState<{ source: string; address: string }>();
  const [broken, setBroken] = useState<string>();
  const address = loaded?.source === source ? loaded.address : undefined;
  const picture = address === broken ? undefined : address;

  useEffect(() => {
    if (picture) return;
    let isWanted = true;
    const load = async () => {
      const file = await pageBridge.resolveFilePath(source, {
        sessionId,
        candidateBasePaths: [...basePaths],
        unasked: true,
      });
      if (!file || !isWanted) return;
      const workspaceId = store.get(currentAgentSessionAtom)?.workspaceId;
      const slug = store.get(workspacesAtom).find(({ id }) => id === workspaceId)?.slug;
      const data = await pageBridge.readAttachedFile(file.resolvedPath, sessionId, slug);
      const extension = file.resolvedPath.slice(file.resolvedPath.lastIndexOf(".") + 1).toLowerCase();
      const address = `data:${MEDIA_TYPES[extension] ?? "image/png"};base64,${data}`;
      if (isWanted) setLoaded({ source, address });
    };
    // If the picture can't be loaded, the chip stays.
    const tryLoading = () => void load().catch(() => {});
    tryLoading();
    const unsubscribe = store.sub(workspaceFilesVersionAtom, tryLoading);
    return () => {
      isWanted = false;
      unsubscribe();
    };
  }, [picture, source, basePaths, sessionId, store]);
  return [picture, () => setBroken(address)];
}
