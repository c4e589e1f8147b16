import { createContext, type ReactElement, use } from "react";
import { DropdownMenuItem } from "../../ui/dropdown-menu.tsx";
import { TextMenu } from "../../ui/text-menu.tsx";

/** Opens a web link in the session's managed browser. */
export const LinkOpenerContext = createContext<((url: string) => void) | null>(null);

/** Adds a context menu to a link. Outside a session there is none. */
export function BrowserLinkMenu({ url, children }: { url: string; children: ReactElement }) {
  const openLink = use(LinkOpenerContext);
  if (!openLink) return children;
  const open = <DropdownMenuItem onSelect={() => openLink(url)}>在内置浏览器中打开</DropdownMenuItem>;
  return <TextMenu items={open}>{children}</TextMenu>;
}
