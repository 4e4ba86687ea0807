import { X509Certificate } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, get } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type Authority, makeCertificates, OwnCertificate, type Pair } from "./certificate.ts";

let folder: string;
let certificate: OwnCertificate;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-cert-"));
  certificate = new OwnCertificate(folder);
  return () => rmSync(folder, { recursive: true });
});

/** What a phone that has installed this authority says to a server with this pair. */
async function visit(pair: Pair, host: string, authority = certificate.root) {
  const server = createServer(pair, (_, response) => response.end());
  await new Promise<void>((done) => server.listen(0, done));
  const { port } = server.address() as AddressInfo;
  const answer = await new Promise((done) => {
    get({ host, port, ca: authority, agent: false }, (reply) => done(reply.statusCode)).on("error", ({ message }) =>
      done(message),
    );
  });
  server.close();
  return answer;
}

test("a phone that installed the authority is never asked again, whatever happens to the host's certificate", async () => {
  const first = await certificate.pairFor(["127.0.0.1", "localhost", "203.0.113.5"]);
  const { root } = certificate;
  expect(await visit(first, "127.0.0.1")).toBe(200);
  expect(await visit(first, "localhost")).toBe(200);
  expect(await visit(first, "127.0.0.2")).toMatch(/not match certificate/);

  // The host starts anew, on the addresses that it had, and then on others.
  certificate = new OwnCertificate(folder);
  expect(await certificate.pairFor(["127.0.0.1"])).toEqual(first);
  const moved = await certificate.pairFor(["127.0.0.2", "fd00::7:0:1"]);
  expect(await visit(moved, "127.0.0.2", root)).toBe(200);
  // What a crash or a hand has damaged, or what a former version kept there.
  for (const text of ["{", JSON.stringify({ ...first, key: moved.key })]) {
    writeFileSync(join(folder, "host", "certificate.json"), text);
    expect(await visit(await new OwnCertificate(folder).pairFor(["127.0.0.1"]), "127.0.0.1", root)).toBe(200);
  }
  // It is about to run out while the host runs.
  const old = await certificate.pairFor(["127.0.0.1"]);
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 365 * 86_400_000 });
  expect(await certificate.pairFor(["127.0.0.1"])).not.toEqual(old);
  expect(certificate.root).toBe(root);
});

test("whoever steals the authority can pose as no website, only as a computer at home", async () => {
  await certificate.pairFor(["127.0.0.1"]);
  const authority: Authority = JSON.parse(readFileSync(join(folder, "host", "authority.json"), "utf8"));
  const forge = (name: string) =>
    makeCertificates({ computer: "", permitted: [], names: [name, "127.0.0.1"], authority });
  expect(await visit((await forge("192.168.7.7")).pair, "127.0.0.1")).toBe(200);
  const others = ["example.test", "local", "203.0.113.5", "172.32.0.1", "2001:db8::1"];
  const answers = await Promise.all(others.map(async (name) => visit((await forge(name)).pair, "127.0.0.1")));
  expect(answers).toEqual(others.map(() => "permitted subtree violation"));
  // Nor can they sign e-mail, programs or a person's certificate.
  const server = "1.3.6.1.5.5.7.3.1";
  for (const one of [authority.root, authority.signer.cert])
    expect(new X509Certificate(one).keyUsage).toEqual([server]);
});
