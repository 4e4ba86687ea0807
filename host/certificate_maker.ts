/**
 * Creates certificates in a process of its own, as the library would occupy 24 MB of the host's memory. Reads a
 * `CertificateRequest` as JSON from standard input and writes the new certificates as JSON to standard output.
 */
import "reflect-metadata";
import { isIP } from "node:net";
import { json } from "node:stream/consumers";
import { AsnConvert } from "@peculiar/asn1-schema";
import {
  GeneralName,
  GeneralSubtree,
  GeneralSubtrees,
  id_ce_nameConstraints,
  NameConstraints,
} from "@peculiar/asn1-x509";
import {
  AuthorityKeyIdentifierExtension,
  BasicConstraintsExtension,
  ExtendedKeyUsage,
  ExtendedKeyUsageExtension,
  Extension,
  type JsonGeneralName,
  KeyUsageFlags,
  KeyUsagesExtension,
  Name,
  PemConverter,
  SubjectAlternativeNameExtension,
  SubjectKeyIdentifierExtension,
  X509Certificate,
  X509CertificateGenerator,
} from "@peculiar/x509";
import type {
  AuthorityAndHostCertificate,
  CertificateAndKey,
  CertificateAuthority,
  CertificateRequest,
} from "./certificate.ts";

const dayMs = 86_400_000;
const authorityLifetimeDays = 3650;
/**
 * Validity of the host's certificate. iPhones reject server certificates that are valid for more than 825 days. Other
 * systems may limit them to 398 days.
 */
const certificateLifetimeDays = 390;

const keyAlgorithm = { name: "ECDSA", namedCurve: "P-256" };
const privateKeyPemLabel = PemConverter.PrivateKeyTag;
const createKeyPair = () => crypto.subtle.generateKey(keyAlgorithm, true, ["sign", "verify"]);
const encodePrivateKeyAsPem = async (key: CryptoKey) =>
  PemConverter.encode(await crypto.subtle.exportKey("pkcs8", key), privateKeyPemLabel);
const encodeCertificateAsPem = (certificate: X509Certificate) => `${certificate.toString("pem")}\n`;

/** Creates a certificate name, cut to the 64 characters that the standard allows. */
const createSubjectName = (text: string) => new Name([{ CN: [text.slice(0, 64)] }]);

interface Signer {
  subjectName: Name;
  publicKey: CryptoKey | X509Certificate["publicKey"];
  privateKey: CryptoKey;
}

const createSignedCertificate = async (
  signer: Signer,
  subjectName: Name,
  publicKey: CryptoKey,
  validDays: number,
  extensions: Extension[],
) =>
  X509CertificateGenerator.create({
    subject: subjectName,
    issuer: signer.subjectName,
    publicKey,
    signingKey: signer.privateKey,
    // Valid since yesterday, in case a phone's clock is slow.
    notBefore: new Date(Date.now() - dayMs),
    notAfter: new Date(Date.now() + validDays * dayMs),
    extensions: [
      await SubjectKeyIdentifierExtension.create(publicKey),
      await AuthorityKeyIdentifierExtension.create(signer.publicKey),
      ...extensions,
    ],
  });

/**
 * Limits a certificate to TLS servers. An authority with this extension can't sign e-mail, programs or personal
 * certificates.
 */
const serverUsageExtension = new ExtendedKeyUsageExtension([ExtendedKeyUsage.serverAuth]);

/** Limits an authority to these host names and address ranges. */
function createNameConstraints(permitted: string[]): Extension {
  const permittedNames = permitted.map(
    (one) => new GeneralName(/\/\d+$/.test(one) ? { iPAddress: one } : { dNSName: one }),
  );
  const permittedSubtrees = new GeneralSubtrees(permittedNames.map((base) => new GeneralSubtree({ base })));
  return new Extension(id_ce_nameConstraints, true, AsnConvert.serialize(new NameConstraints({ permittedSubtrees })));
}

/**
 * Creates a root certificate, which phones install, and an intermediate one, which signs the host's certificates. Some
 * phones ignore name limits on the root but respect those on the intermediate. The root's key is discarded, so that
 * nobody who steals the data folder can impersonate websites.
 */
async function createAuthority(computer: string, permitted: string[]): Promise<CertificateAuthority> {
  const createAuthorityExtensions = (length?: number) => [
    new BasicConstraintsExtension(true, length, true),
    new KeyUsagesExtension(KeyUsageFlags.keyCertSign, true),
    serverUsageExtension,
    createNameConstraints(permitted),
  ];
  const rootKeys = await createKeyPair();
  const root = { ...rootKeys, subjectName: createSubjectName(`Zendra Kuvo on ${computer}`) };
  const { publicKey, privateKey } = await createKeyPair();
  const signerName = createSubjectName(`Zendra Kuvo at home on ${computer}`);
  return {
    root: encodeCertificateAsPem(
      await createSignedCertificate(
        root,
        root.subjectName,
        root.publicKey,
        authorityLifetimeDays,
        createAuthorityExtensions(1),
      ),
    ),
    signer: {
      cert: encodeCertificateAsPem(
        await createSignedCertificate(root, signerName, publicKey, authorityLifetimeDays, createAuthorityExtensions(0)),
      ),
      key: await encodePrivateKeyAsPem(privateKey),
    },
    permitted,
  };
}

async function createHostCertificate({ signer }: CertificateAuthority, names: string[]): Promise<CertificateAndKey> {
  const { subjectName, publicKey } = new X509Certificate(signer.cert);
  const key = PemConverter.decodeFirst(signer.key);
  const authoritySigner = {
    subjectName,
    publicKey,
    privateKey: await crypto.subtle.importKey("pkcs8", key, keyAlgorithm, false, ["sign"]),
  };
  const keys = await createKeyPair();
  const certificate = await createSignedCertificate(
    authoritySigner,
    createSubjectName("Zendra Kuvo"),
    keys.publicKey,
    certificateLifetimeDays,
    [
      new BasicConstraintsExtension(false, undefined, true),
      new KeyUsagesExtension(KeyUsageFlags.digitalSignature, true),
      serverUsageExtension,
      new SubjectAlternativeNameExtension(
        names.map((value): JsonGeneralName => ({ type: isIP(value) ? "ip" : "dns", value })),
      ),
    ],
  );
  return { cert: encodeCertificateAsPem(certificate) + signer.cert, key: await encodePrivateKeyAsPem(keys.privateKey) };
}

const {
  computerName,
  newAuthorityPermittedNames,
  hostNamesAndAddresses: certificateNames,
  authority,
} = (await json(process.stdin)) as CertificateRequest;
const signingAuthority = authority ?? (await createAuthority(computerName, newAuthorityPermittedNames));
const authorityAndHostCertificate: AuthorityAndHostCertificate = {
  authority: signingAuthority,
  hostCertificate: await createHostCertificate(signingAuthority, certificateNames),
};
process.stdout.write(JSON.stringify(authorityAndHostCertificate));
