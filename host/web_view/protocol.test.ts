import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { MessageReader, ProtocolConnection } from "./protocol.ts";

test("joins messages from pieces and skips oversized ones", () => {
  const messages: string[] = [];
  const skipped: string[] = [];
  const reader = new MessageReader(
    (text) => messages.push(text),
    (head) => skipped.push(head),
    1000,
  );
  const huge = `{"id":7,${"x".repeat(5000)}`;
  const bytes = Buffer.from(["ä€😀", "", huge, "last", ""].join("\0"));
  for (const size of [1, 7, 600, bytes.length]) {
    messages.length = skipped.length = 0;
    for (let at = 0; at < bytes.length; at += size) reader.read(bytes.subarray(at, at + size));
    expect(messages).toEqual(["ä€😀", "", "last"]);
    expect(skipped).toEqual([huge.slice(0, 400)]);
  }
});

test("settles each call by its response or error, or by the end of its page or the browser", async () => {
  const [out, input] = [new PassThrough(), new PassThrough()];
  const line = new ProtocolConnection(out, input);
  const page = line.getSession("page");
  const fine = line.browser.send("Browser.getVersion");
  const wrong = page.send("Page.reload");
  const lost = page.send("Page.enable");
  const open = line.browser.send("Target.getTargets");
  const events: unknown[] = [];
  page.on("Page.loadEventFired", (event) => events.push(event));
  input.write(`{"id":1,"result":{"product":"x"}}\0{"id":2,"error":{"message":"Not http://a.test/?key=1","code":-1}}\0`);
  input.write(
    `{"method":"Page.loadEventFired","sessionId":"page","params":1}\0{"method":"Page.loadEventFired","params":2}\0`,
  );
  expect(await fine).toEqual({ product: "x" });
  await expect(wrong).rejects.toMatchObject({ kind: "other", message: "Not …" });
  line.endSession("page");
  await expect(lost).rejects.toMatchObject({ kind: "disposed" });
  input.destroy();
  await expect(open).rejects.toMatchObject({ kind: "disposed" });
  await expect(line.browser.send("Browser.close")).rejects.toMatchObject({ kind: "disposed" });
  expect(events).toEqual([1]);
});
