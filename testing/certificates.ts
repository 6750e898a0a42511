import { createHash, generateKeyPairSync, sign } from "node:crypto";
import tls from "node:tls";

export type CertificateAuthority = ReturnType<typeof createCertificateAuthority>;

/** Certifies any host. The key is written to no file, so it ends with its process. */
export function createCertificateAuthority() {
  const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const keyInfo = publicKey.export({ type: "spki", format: "der" });
  return {
    certificate: certify("Tests", [BASIC_CONSTRAINTS, der(SEQUENCE, der(BOOLEAN, [0xff]))]),
    /** Signs all certificates, and is the hosts' own key, too. */
    key: privateKey.export({ type: "pkcs8", format: "pem" }),
    /** By it Chromium can be told to trust the key. */
    keyDigest: createHash("sha256").update(keyInfo).digest("base64"),
    certifyHost: (host: string) => certify(host, [SUBJECT_NAMES, der(SEQUENCE, der(DNS_NAME, host))]),
  };

  function certify(name: string, [extension, value]: readonly [Buffer, Buffer]): string {
    const content = der(
      SEQUENCE,
      der(VERSION, der(INTEGER, [2])),
      der(INTEGER, [1]), // the serial number
      ECDSA_WITH_SHA256,
      distinguishedName("Tests"),
      der(SEQUENCE, der(UTC_TIME, "200101000000Z"), der(UTC_TIME, "491231235959Z")),
      distinguishedName(name),
      keyInfo,
      der(EXTENSIONS, der(SEQUENCE, der(SEQUENCE, extension, der(OCTET_STRING, value)))),
    );
    const signature = der(BIT_STRING, [0], sign("sha256", content, privateKey));
    const certificate = der(SEQUENCE, content, ECDSA_WITH_SHA256, signature).toString("base64");
    // An empty line before the end would make it unreadable.
    return `-----BEGIN CERTIFICATE-----\n${certificate.replace(/.{64}(?=.)/g, "$&\n")}\n-----END CERTIFICATE-----\n`;
  }
}

/** Has this process trust all that the authority certifies; answers how to end that. */
export function trustAuthority({ certificate }: CertificateAuthority): () => void {
  // Node reads NODE_EXTRA_CA_CERTS only when it starts.
  const { createSecureContext } = tls;
  tls.createSecureContext = (options) => createSecureContext({ ca: certificate, ...options });
  return () => {
    tls.createSecureContext = createSecureContext;
  };
}

const BOOLEAN = 0x01;
const INTEGER = 0x02;
const BIT_STRING = 0x03;
const OCTET_STRING = 0x04;
const OBJECT_ID = 0x06;
const UTF8_STRING = 0x0c;
const UTC_TIME = 0x17;
const SEQUENCE = 0x30;
const SET = 0x31;
const DNS_NAME = 0x82;
const VERSION = 0xa0;
const EXTENSIONS = 0xa3;

const COMMON_NAME = der(OBJECT_ID, [0x55, 4, 3]);
const SUBJECT_NAMES = der(OBJECT_ID, [0x55, 0x1d, 17]);
const BASIC_CONSTRAINTS = der(OBJECT_ID, [0x55, 0x1d, 19]);
const ECDSA_WITH_SHA256 = der(SEQUENCE, der(OBJECT_ID, [0x2a, 0x86, 0x48, 0xce, 0x3d, 4, 3, 2]));

function distinguishedName(name: string): Buffer {
  return der(SEQUENCE, der(SET, der(SEQUENCE, COMMON_NAME, der(UTF8_STRING, name))));
}

/** One element in the form that certificates are written in: its kind, its length, its content. */
function der(kind: number, ...parts: readonly (Uint8Array | readonly number[] | string)[]): Buffer {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part as Uint8Array)));
  const { length } = content;
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([kind, ...size]), content]);
}
