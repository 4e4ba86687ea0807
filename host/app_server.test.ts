import { mkdtempSync, rmSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { Access } from "./access.ts";
import { AppServer } from "./app_server.ts";
import type { Place } from "./place.ts";

test("a phone isn't told that it isn't let in while the computer only just comes back into its network", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-server-"));
  const place = { address: "127.0.0.1", names: ["localhost"] };
  const server = new AppServer({
    folder,
    access: new Access(folder),
    onLink: () => undefined,
    isActivePage: () => false,
    onWidget: () => undefined,
    fromWorker: {},
    reached: [],
    place: place as Place,
  });
  const port = await server.listen(0);
  onTestFinished(async () => {
    await server.close();
    rmSync(folder, { recursive: true });
  });
  const host = `192.168.1.5:${port}`;
  const ask = () =>
    new Promise((done, fail) => {
      const headers = { host, origin: `http://${host}` };
      const call = request({ host: "127.0.0.1", port, path: "/session", method: "POST", headers });
      call.on("response", (reply) => done(reply.resume().statusCode));
      call.on("error", fail);
      call.end();
    });
  const told = [await ask()];
  for (const names of [["192.168.1.5", "localhost"], ["localhost"]]) {
    place.names = names;
    server.settle();
    told.push(await ask());
  }
  // Only the last two know the address, and with it whom they let in.
  expect(told).toEqual([421, 403, 403]);
});
