// While an accountant works in a client's books, requests for the books go through this server to the client's
// installation. Its screens turn the mode on and off; here stands only what every request needs to know of it.
import { publishValue } from '../publish.ts';

export const remoteClient = {
  isOn: false,
  /** The client installation's address, or null when it is reached through the relay. */
  address: null as string | null,
  relayConnectionId: null as number | string | null,
  connectionId: null as number | string | null,
  companyName: null as string | null,
  /** The company's id on the client's installation. */
  targetCompanyId: null as number | null,
};

/** The first segments after '/api/' that always mean the accountant's own installation. */
const localSegments = new Set([
  'auth',
  'login',
  'register',
  'logout',
  'validate-token',
  'companies',
  'accountant-access',
  'user',
  'users',
  'user-roles',
  'user-app-settings',
  'data-integrity',
  'discord',
  'ai',
]);
/** What the accountant's own assistant reads in the client's books. */
const assistantTools = '/api/ai/agent-tool';

/** Whether the request belongs to the client's installation. */
export function isForClient(address: unknown): address is string {
  if (!remoteClient.isOn || !(remoteClient.address || remoteClient.relayConnectionId)) return false;
  if (typeof address !== 'string' || !address.startsWith('/api/')) return false;
  return address === assistantTools || !localSegments.has(address.slice('/api/'.length).split(/[/?#]/, 1)[0]!);
}

/** The request as the proxy route takes it. */
export function proxiedBody(endpoint: string, { method = 'GET', body }: RequestInit): string {
  console.log('[Remote Mode] Proxying:', method, endpoint);
  if (body && typeof body !== 'string') throw new Error("Files can't be sent to a client's books from here.");
  return JSON.stringify({
    clientIP: remoteClient.address,
    relayConnectionId: remoteClient.relayConnectionId,
    transport: remoteClient.relayConnectionId && !remoteClient.address ? 'relay' : 'tailscale',
    targetCompanyId: remoteClient.targetCompanyId,
    endpoint,
    method,
    body: body ? parsed(body) : undefined,
  });
}

/** Back to the own installation, as the sign-in screen needs it. */
export function leaveRemoteClient(): void {
  remoteClient.isOn = false;
  remoteClient.address = null;
  remoteClient.companyName = null;
  remoteClient.connectionId = null;
  remoteClient.relayConnectionId = null;
  remoteClient.targetCompanyId = null;
  document.getElementById('remoteModeBanner')?.remove();
}

export function publishRemoteClient(): void {
  const names = {
    remoteClientMode: 'isOn',
    remoteClientIP: 'address',
    remoteClientCompanyName: 'companyName',
    remoteConnectionId: 'connectionId',
    remoteRelayConnectionId: 'relayConnectionId',
    remoteTargetCompanyId: 'targetCompanyId',
  } as const;
  for (const [name, field] of Object.entries(names))
    publishValue(
      name,
      () => remoteClient[field],
      (value) => Object.assign(remoteClient, { [field]: value }),
    );
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
