// Moved. The skill "xlsx" still takes it from here.
export * from "@velmora/documents/xml.ts";
