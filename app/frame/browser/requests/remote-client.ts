// While an accountant works in a client's books, requests for the books go through this server to the client's
// installation. Its screens turn the mode on and off; here stands only what every request needs to know of it.
import { publishValue } from '../publish.ts';
import { type Company, setCompany, state } from '../state.ts';

export const remoteClient = {
  isOn: false,
  /** The client installation's address, or null when it is reached through the relay. */
  address: null as string | null,
  relayConnectionId: null as number | string | null,
  connectionId: null as number | string | null,
  companyName: null as string | null,
  /** The company's id on the client's installation. */
  targetCompanyId: null as number | null,
  /** What is open at home meanwhile. People who work only for clients have none. */
  ownCompany: null as Company | null,
};

/** Tells the open books from all others that this browser has seen: the ids of a client's companies begin at 1, too. */
export const booksKey = (none = 'na'): string =>
  remoteClient.isOn ? `client-${remoteClient.connectionId}` : String(state.companyId ?? none);

/** For views and blocks that are about the own installation. */
export const isAtHome = (): boolean => !remoteClient.isOn;

/** The users of the own company with the client's number would be somebody else's. */
export const mayNameUsers = (): boolean => state.companyId !== null && !remoteClient.isOn;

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

/** Back to the own installation, where no company is open then: nothing of the client's may stay on screen. */
export function leaveRemoteClient(): void {
  if (!remoteClient.isOn) return;
  remoteClient.isOn = false;
  setCompany(null);
  remoteClient.ownCompany = null;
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
    accountantOwnCompany: 'ownCompany',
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
