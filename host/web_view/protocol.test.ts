/*
 * Checks how bytes from the browser become messages, and how these settle calls. The first test
 * feeds one byte sequence to a MessageReader in pieces of different sizes. The second plays the
 * browser through two in-memory streams and writes its answers by hand, so the order in which the
 * calls are sent matters.
 */
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { MessageReader, ProtocolConnection } from "./protocol.ts";

test("joins messages from pieces and skips oversized ones", () => {
  const messages: string[] = [];
  const skippedHeads: string[] = [];
  const messageReader = new MessageReader(
    (text) => messages.push(text),
    (head) => skippedHeads.push(head),
    1000,
  );
  const hugeMessage = `{"id":7,${"x".repeat(5000)}`;
  // The empty string at the end puts a zero byte after "last", without which that message would
  // never be completed.
  const bytes = Buffer.from(["ä€😀", "", hugeMessage, "last", ""].join("\0"));
  // Pieces of one byte also cut through characters, as "€" takes three bytes.
  for (const size of [1, 7, 600, bytes.length]) {
    messages.length = skippedHeads.length = 0;
    for (let at = 0; at < bytes.length; at += size) messageReader.processBytes(bytes.subarray(at, at + size));
    expect(messages).toEqual(["ä€😀", "", "last"]);
    expect(skippedHeads).toEqual([hugeMessage.slice(0, 400)]);
  }
});

test("settles each call by its response or error, or by the end of its page or the browser", async () => {
  const [out, input] = [new PassThrough(), new PassThrough()];
  const connection = new ProtocolConnection(out, input);
  const page = connection.getOrCreateSession("page");
  const successfulCall = connection.browserSession.send("Browser.getVersion");
  const failedCall = page.send("Page.reload");
  const callOfEndedPage = page.send("Page.enable");
  const unansweredCall = connection.browserSession.send("Target.getTargets");
  const events: unknown[] = [];
  page.on("Page.loadEventFired", (event) => events.push(event));
  // Call ids count up from 1 across all sessions, so 2 is the page's reload.
  input.write(`{"id":1,"result":{"product":"x"}}\0{"id":2,"error":{"message":"Not http://a.test/?key=1","code":-1}}\0`);
  input.write(
    `{"method":"Page.loadEventFired","sessionId":"page","params":1}\0{"method":"Page.loadEventFired","params":2}\0`,
  );
  expect(await successfulCall).toEqual({ product: "x" });
  await expect(failedCall).rejects.toMatchObject({ kind: "other", message: "Not …" });
  // Rejects only the page's open call; the browser's stays pending until the input closes.
  connection.endSession("page");
  await expect(callOfEndedPage).rejects.toMatchObject({ kind: "disposed" });
  input.destroy();
  await expect(unansweredCall).rejects.toMatchObject({ kind: "disposed" });
  await expect(connection.browserSession.send("Browser.close")).rejects.toMatchObject({ kind: "disposed" });
  expect(events).toEqual([1]);
});
