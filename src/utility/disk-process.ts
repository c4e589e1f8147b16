// Looks at a disk or share for the core (`lib/storage/look-at-disk.ts`): a look at one that doesn't answer never ends.
import { statfs } from "node:fs/promises";
import { connectToParent } from "../host/utility/parent.ts";

/** They also come from a disk that answers. Some shares don't know how much room they have. */
const REFUSALS = ["EACCES", "EPERM", "ENOSYS"];

const core = connectToParent(async (disk) => {
  // Unlike other looks, this one is never answered from memory.
  const answers = await statfs(disk as string).then(
    () => true,
    ({ code }) => REFUSALS.includes(code),
  );
  core?.post(answers);
});
core?.post("ready");
