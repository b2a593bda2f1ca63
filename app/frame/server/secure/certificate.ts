// The certificate for HTTPS: the one that the settings name, or one that the installation makes for itself. Browsers warn of
// the latter once, so it is kept: a new one at each start would bring the warning back.
import { X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { query } from '../database.ts';
import { decrypt, encrypt } from '../encryption.ts';
import { networkAddresses } from './own-address.ts';

export interface Certificate {
  cert: string;
  key: string;
}

const secretName = 'https_certificate';
const dayMs = 86_400_000;
/** Some browsers refuse certificates that hold for longer than 825 days. */
const lifetimeDays = 820;

export async function findCertificate(): Promise<Certificate> {
  const { TLS_CERT_FILE: certFile, TLS_KEY_FILE: keyFile } = process.env;
  if (certFile && keyFile) return { cert: readFileSync(certFile, 'utf8'), key: readFileSync(keyFile, 'utf8') };
  return (await readOwn()) ?? makeOwn();
}

async function readOwn(): Promise<Certificate | null> {
  const { rows } = await query<{ secret_value: string }>(
    'SELECT secret_value FROM app_secrets WHERE secret_name = $1',
    [secretName],
  );
  try {
    const stored: Certificate = JSON.parse(decrypt(rows[0]?.secret_value) ?? 'null');
    return stored && new X509Certificate(stored.cert).validToDate.getTime() > Date.now() + 30 * dayMs ? stored : null;
  } catch {
    // Written under another key: nobody can use it any more.
    return null;
  }
}

async function makeOwn(): Promise<Certificate> {
  const { generate } = await import('selfsigned');
  const names = ['localhost', hostname()].map((value) => ({ type: 2 as const, value }));
  const addresses = ['127.0.0.1', ...networkAddresses()].map((ip) => ({ type: 7 as const, ip }));
  const made = await generate([{ name: 'commonName', value: hostname() }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notAfterDate: new Date(Date.now() + lifetimeDays * dayMs),
    extensions: [
      { name: 'basicConstraints', cA: false },
      { name: 'keyUsage', digitalSignature: true },
      { name: 'extKeyUsage', serverAuth: true },
      { name: 'subjectAltName', altNames: [...names, ...addresses] },
    ],
  });
  const certificate = { cert: made.cert, key: made.private };
  await query(
    `INSERT INTO app_secrets (secret_name, secret_value) VALUES ($1, $2)
     ON CONFLICT (secret_name) DO UPDATE SET secret_value = excluded.secret_value`,
    [secretName, encrypt(JSON.stringify(certificate))],
  );
  return certificate;
}
