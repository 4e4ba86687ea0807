import { expect, test } from "vitest";
import { LateWriter } from "./late_writer.ts";

test("what is still to be written leaves with the page, even while an earlier write has no answer yet", async () => {
  const answer = Promise.withResolvers<void>();
  const written: string[] = [];
  let list = "first";
  const writer = new LateWriter("list", () => {
    written.push(list);
    return answer.promise;
  });
  void writer.now();
  list = "second";
  void writer.now();
  expect(written).toEqual(["first"]);
  dispatchEvent(new Event("pagehide"));
  expect(written).toEqual(["first", "second"]);
  answer.resolve();
});
