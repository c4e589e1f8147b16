// A hole's site id comes from its name, so that filling one hole renumbers no other site.

const FNV_OFFSET = 0x811c9dc5;
const FNV_PRIME = 0x01000193;

/** 32-bit FNV-1a over the code points of the trimmed name. */
export function holeSiteId(name: string): string {
  let hash = FNV_OFFSET;
  for (const character of name.trim()) hash = Math.imul(hash ^ character.codePointAt(0)!, FNV_PRIME) >>> 0;
  return `hole#${hash.toString(16).padStart(8, "0")}`;
}

/** The id of the hole whose body holds the site. */
export function holePrefixOf(siteId: string): string | undefined {
  const slash = siteId.indexOf("/");
  return slash < 0 ? undefined : siteId.slice(0, slash);
}
