import { expect, test } from "vitest";
import { projectLifecycleCapabilities } from "./project-lifecycle.ts";

test("work goes on only in an active project, and no other text is a status", () => {
  const statuses = ["DRAFT", "PENDING_APPROVAL", "ACTIVE", "PAUSED", "COMPLETED", "ARCHIVED"];
  const open = statuses.filter((status) => projectLifecycleCapabilities(status)?.canMutateProjectWork);
  expect(open).toEqual(["ACTIVE"]);

  for (const text of ["active", "", "constructor"]) expect(projectLifecycleCapabilities(text)).toBeUndefined();
});
