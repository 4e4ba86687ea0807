import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { forwardConsole } from "./console.ts";
import { ProtocolConnection } from "./protocol.ts";

test.each([
  ["Runtime.consoleAPICalled", { type: "log", args: [{ type: "object", objectId: "1" }] }],
  ["Runtime.exceptionThrown", { exceptionDetails: { text: "Uncaught", exception: { type: "object", objectId: "1" } } }],
])(
  "releases logged objects, so that a page that stays open for days doesn't fill its memory: %s",
  async (event, params) => {
    const output = new PassThrough({ encoding: "utf8" });
    const page = new ProtocolConnection(output, new PassThrough()).getOrCreateSession("page");
    forwardConsole(page, () => undefined);
    for (let count = 0; count < 250; count++) page.emit(event, params);
    await new Promise((next) => setImmediate(next));
    expect(String(output.read()).match(/releaseObjectGroup/g)).toHaveLength(2);
  },
);
