// The process that reserves shortcuts on macOS. It ends with the core.
import { native } from "../system/native.ts";
import { connectToParent } from "../utility/parent.ts";
import { createCarbonKeys } from "./carbon-keys.ts";
import type { KeyReport, KeyRequest } from "./mac-keys.ts";

const report = (value: KeyReport): void => parent?.post(value);
const keys = createCarbonKeys(native, (pressed) => report({ pressed }));
const parent = connectToParent(async (value) => {
  const { id, accelerator } = value as KeyRequest;
  if (accelerator) report({ id, isHeld: await keys.grab(id, accelerator) });
  else keys.release(id);
});
