// Who this installation is for accountants and clients elsewhere.
import { hash } from 'node:crypto';
import { isIPv4 } from 'node:net';
import { arch, hostname, networkInterfaces, platform } from 'node:os';
import { getInstallationConfig } from '../../../frame/server/cloud.ts';
import { database, type Runner } from '../../../frame/server/database.ts';

/** The installation's credential where it has one, else what tells this machine from others. */
export async function getInstallationId(client: Runner = database): Promise<string> {
  return (await readIdentity(client)).id;
}

/** What others may know of it. */
export async function installationDigest(client: Runner = database): Promise<string> {
  return digestOf(await getInstallationId(client));
}

/** For people of this installation: of a credential only its end. */
export async function shownInstallationId(): Promise<string> {
  const { id, isSecret } = await readIdentity();
  return isSecret ? `…${id.slice(-4)}` : id;
}

async function readIdentity(client: Runner = database): Promise<{ id: string; isSecret: boolean }> {
  try {
    const { installation_credential: credential } = await getInstallationConfig(client);
    if (credential) return { id: credential, isSecret: true };
    return { id: digestOf(`${hostname()}-${platform()}-${arch()}`).slice(0, 32), isSecret: false };
  } catch {
    return { id: 'unknown-installation', isSecret: false };
  }
}

export const digestOf = (text: string): string => hash('sha256', text);

/** This machine's address in the private network over which accountants reach it directly, or null. */
export function getTailscaleIP(): string | null {
  try {
    const addresses = Object.values(networkInterfaces()).flatMap((each) => each ?? []);
    return addresses.find(({ internal, address }) => !internal && isTailscaleAddress(address))?.address ?? null;
  } catch {
    return null;
  }
}

/** Other addresses that begin with 100 belong to strangers on the Internet. */
export function isTailscaleAddress(address: string): boolean {
  const second = Number(address.split('.')[1]);
  return isIPv4(address) && address.startsWith('100.') && second >= 64 && second <= 127;
}
