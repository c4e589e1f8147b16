// The skill's example with its libraries inside, so that it runs before anything is installed.
import "../../../../resources/curated-skills/mcp-builder/example/server.mjs";
