import { X509Certificate } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, get } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  type CertificateAndKey,
  type CertificateAuthority,
  createCertificateAndMissingAuthority,
  HostCertificateProvider,
} from "./certificate.ts";

let folder: string;
let certificate: HostCertificateProvider;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-cert-"));
  certificate = new HostCertificateProvider(folder);
  return () => rmSync(folder, { recursive: true });
});

/**
 * Connects to a new server with this certificate, as a phone would that trusts the authority. Returns the HTTP status
 * or the error message.
 */
async function connectAsPhone(pair: CertificateAndKey, host: string, authority = certificate.rootCertificate) {
  const server = createServer(pair, (_, response) => response.end());
  await new Promise<void>((done) => server.listen(0, done));
  const { port } = server.address() as AddressInfo;
  const handshakeResult = await new Promise((done) => {
    get({ host, port, ca: authority, agent: false }, (reply) => done(reply.statusCode)).on("error", ({ message }) =>
      done(message),
    );
  });
  server.close();
  return handshakeResult;
}

test("keeps the installed authority valid when the host's certificate changes", async () => {
  const first = await certificate.getOrCreateCertificate(["127.0.0.1", "localhost", "203.0.113.5"]);
  const { rootCertificate } = certificate;
  expect(await connectAsPhone(first, "127.0.0.1")).toBe(200);
  expect(await connectAsPhone(first, "localhost")).toBe(200);
  expect(await connectAsPhone(first, "127.0.0.2")).toMatch(/not match certificate/);

  // Restarts the host, first with the same addresses, which keep their certificate, then with others.
  certificate = new HostCertificateProvider(folder);
  expect(await certificate.getOrCreateCertificate(["127.0.0.1"])).toEqual(first);
  const renewedCertificate = await certificate.getOrCreateCertificate(["127.0.0.2", "fd00::7:0:1"]);
  expect(await connectAsPhone(renewedCertificate, "127.0.0.2", rootCertificate)).toBe(200);
  // Expects that the former address still has the certificate that a browser may have accepted there.
  certificate = new HostCertificateProvider(folder);
  expect(await certificate.getOrCreateCertificate(["127.0.0.1"], ["127.0.0.2"])).toEqual(first);
  // Damages the stored certificate: first the whole file, then with a key that doesn't fit.
  for (const text of ["{", JSON.stringify({ ...first, key: renewedCertificate.key })]) {
    writeFileSync(join(folder, "host", "certificate.json"), text);
    expect(
      await connectAsPhone(
        await new HostCertificateProvider(folder).getOrCreateCertificate(["127.0.0.1"]),
        "127.0.0.1",
        rootCertificate,
      ),
    ).toBe(200);
  }
  // Sets the clock forward until the certificate is about to expire while the host runs.
  const oldCertificate = await certificate.getOrCreateCertificate(["127.0.0.1"]);
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 365 * 86_400_000 });
  expect(await certificate.getOrCreateCertificate(["127.0.0.1"])).not.toEqual(oldCertificate);
  expect(certificate.rootCertificate).toBe(rootCertificate);
});

test("limits a stolen authority to private addresses, so that it can't impersonate websites", async () => {
  await certificate.getOrCreateCertificate(["127.0.0.1"]);
  const authority: CertificateAuthority = JSON.parse(readFileSync(join(folder, "host", "authority.json"), "utf8"));
  const forgeCertificate = (name: string) =>
    createCertificateAndMissingAuthority({
      computerName: "",
      newAuthorityPermittedNames: [],
      hostNamesAndAddresses: [name, "127.0.0.1"],
      authority,
    });
  expect(await connectAsPhone((await forgeCertificate("192.168.7.7")).hostCertificate, "127.0.0.1")).toBe(200);
  const foreignNames = ["example.test", "local", "203.0.113.5", "172.32.0.1", "2001:db8::1"];
  const results = await Promise.all(
    foreignNames.map(async (name) => connectAsPhone((await forgeCertificate(name)).hostCertificate, "127.0.0.1")),
  );
  expect(results).toEqual(foreignNames.map(() => "permitted subtree violation"));
  // Expects that the authority can only certify servers, but no e-mail senders, programs or persons.
  const server = "1.3.6.1.5.5.7.3.1";
  for (const one of [authority.root, authority.signer.cert])
    expect(new X509Certificate(one).keyUsage).toEqual([server]);
});
