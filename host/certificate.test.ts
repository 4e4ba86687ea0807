import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, get } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ownCertificate } from "./certificate.ts";

test("a phone that trusts the host's certificate is never asked again, until the host's address changes", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-cert-"));
  const pair = await ownCertificate(folder, ["127.0.0.1", "localhost"]);
  const server = createServer(pair, (_, response) => response.end());
  await new Promise<void>((done) => server.listen(0, done));
  const { port } = server.address() as AddressInfo;
  const visit = (host: string) =>
    new Promise((done) => {
      get({ host, port, ca: pair.cert, agent: false }, (reply) => done(reply.statusCode)).on("error", (error) =>
        done((error as NodeJS.ErrnoException).code),
      );
    });
  expect(await visit("127.0.0.1")).toBe(200);
  expect(await visit("localhost")).toBe(200);
  expect(await visit("127.0.0.2")).toBe("ERR_TLS_CERT_ALTNAME_INVALID");
  server.close();

  expect(await ownCertificate(folder, ["127.0.0.1"])).toEqual(pair);
  for (const names of [["::1"], ["2001:db8::7:0:1"], ["1:2:3:4:5:6:7:8"], ["::ffff:10.0.0.1"]]) {
    const other = mkdtempSync(join(folder, "six"));
    expect(await ownCertificate(other, names)).toEqual(await ownCertificate(other, names));
  }
  expect((await ownCertificate(folder, ["192.168.7.7"])).cert).not.toBe(pair.cert);
  // What a crash or a hand has damaged is made anew.
  writeFileSync(join(folder, "host", "certificate.json"), "{");
  const mended = await ownCertificate(folder, ["127.0.0.1"]);
  expect(await ownCertificate(folder, ["127.0.0.1"])).toEqual(mended);
  rmSync(folder, { recursive: true });
});
