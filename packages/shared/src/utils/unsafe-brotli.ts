/**
 * Up to this version of Node's decoder for Brotli, whatever is unpacked may run programs (CVE-2026-111497). npm has no newer
 * Node.js 24 for Macs with an Intel processor.
 */
export const hasUnsafeBrotli = (version = ""): boolean => /^1\.(0\.\d+|[12]\.0)$/.test(version);
