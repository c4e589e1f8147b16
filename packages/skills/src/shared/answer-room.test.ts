import { expect, test } from "vitest";
import { answerRoom } from "./answer-room.ts";

test("a part that is shown in any case leaves no room for others", () => {
  const fits = answerRoom();
  expect(fits("长".repeat(20_000), true)).toBe(true);
  expect(fits("短")).toBe(false);
});
