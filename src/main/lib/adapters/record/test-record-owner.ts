// A process for the tests of the durable record: it owns the record in the given folder, is in the middle of two tool
// calls, and waits to be killed.
import { RunRecord } from "./run-record.ts";

const record = await RunRecord.open(process.argv[2]!);
const hang = () => new Promise<never>(() => {});
void record.run({ runId: "r1", userMessageUuid: "u1", prompt: "p" }, async () => {
  await record.tool("e1:done", "write", {}, false, async () => ({ content: "written" }));
  const open = [record.tool("e1:edit", "edit", {}, false, hang), record.tool("e1:read", "read", {}, true, hang)];
  process.send?.("working");
  await Promise.all(open);
});
setInterval(() => {}, 1000);
