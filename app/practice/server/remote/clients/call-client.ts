// The way from an accountant's installation to a client's: over the private network, or through the connection relay. The
// client's server applies its own checks to whatever arrives; nothing here adds authority.

import { fieldsOf } from '../../../../frame/common/field-rules.ts';
import { branding } from '../../../../frame/server/branding.ts';
import { refuseInDemo } from '../../../../frame/server/demo.ts';
import { Refusal } from '../../../../frame/server/refusal.ts';
import { credentialHeader } from '../../remote-callers.ts';
import { digestOf } from '../identity.ts';
import { type CarriedAnswer, largestMessage, readContent, readJson, unpackAnswer } from '../relay/envelope.ts';
import { credentialFor, ensureRelayConfig, type RelayConfig, relayUrlOf } from '../relay/relay-config.ts';
import { executeLocally } from '../relay/replay.ts';

/** Where a client is called, and for which own company. The relay is for those without an address. */
export interface ClientPlace {
  ownCompanyId: number;
  address: string | null;
  relayConnectionId: string | null;
}

export interface ClientRequest {
  /** Path and query there. */
  endpoint: string;
  method: string;
  body?: unknown;
  /** The client's company, where the request is about one. */
  companyId: number | null;
  timeoutMs?: number;
}

/** Longer than the relay itself waits for the client. */
const relayTimeoutMs = 35_000;

/** What a client learns as the proof of who calls. */
export const credentialAt = (own: RelayConfig, { ownCompanyId, address, relayConnectionId }: ClientPlace): string =>
  credentialFor(own, ownCompanyId, address ?? relayConnectionId ?? '');

/** Answers whatever the client answers, refusals too; throws a refusal when the client wasn't reached. */
export async function callClient(place: ClientPlace, request: ClientRequest): Promise<CarriedAnswer> {
  const own = await ensureRelayConfig();
  const credential = credentialAt(own, place);
  if (place.address) return callDirectly(place.address, credential, request);
  // Both sides share this database: there is nobody else to ask.
  if (place.relayConnectionId === own.connection_id)
    return unpackAnswer(await executeLocally({ ...relayedRequest(request), accountantCredential: credential }));
  return callOverRelay(place.relayConnectionId ?? '', credential, request);
}

async function callDirectly(
  address: string,
  credential: string,
  { endpoint, method, body, companyId, timeoutMs = relayTimeoutMs }: ClientRequest,
): Promise<CarriedAnswer> {
  refuseInDemo('Books on another computer');
  const headers: Record<string, string> = {
    'Content-Type': 'application/json',
    'X-Remote-Access': 'true',
    [credentialHeader]: credential,
  };
  if (companyId) headers['X-Remote-Company-Id'] = String(companyId);
  try {
    const answer = await fetch(serverAt(address) + endpoint, {
      method,
      headers,
      body: method === 'GET' || body === undefined || body === null ? undefined : JSON.stringify(body),
      redirect: 'manual',
      signal: AbortSignal.timeout(timeoutMs),
    });
    return {
      status: answer.status,
      type: answer.headers.get('content-type') ?? '',
      disposition: answer.headers.get('content-disposition'),
      content: await readContent(answer),
    };
  } catch (error) {
    throw directlyUnreachable(error);
  }
}

export function directlyUnreachable(error?: unknown): Refusal {
  const name = branding.app.nameShort;
  return disconnected(
    `Could not connect to client's ${name} server`,
    `Make sure Tailscale is connected and client's ${name} is running.`,
    error,
  );
}

/** Port 3000 of the client's computer, unless a test has another place for it. */
export const serverAt = (address: string): string => process.env.CLIENT_SERVER_URL || `http://${address}:3000`;

const relayedRequest = ({ endpoint, method, body: payload, companyId: targetCompanyId }: ClientRequest) => {
  return { endpoint, method, payload, targetCompanyId };
};

async function callOverRelay(connectionId: string, credential: string, request: ClientRequest): Promise<CarriedAnswer> {
  const body = JSON.stringify({ connectionId, ...relayedRequest(request) });
  if (Buffer.byteLength(body) > largestMessage - 10_000)
    throw new Refusal(413, 'This is too much to be sent through the relay at once.');
  // Both sides keep the digest. The credential itself would let readers of the log come closer to it.
  const accountant = digestOf(credential).slice(0, 8);
  console.log(`[Proxy/relay] ${request.method} → ${connectionId.slice(0, 8)}… for accountant ${accountant}…`);
  const answer = await askRelay(body, credential);
  const data = readJson(answer.content);
  const { errorType, retryable } = fieldsOf(data);
  if (answer.status === 503 && errorType === 'client_offline')
    throw disconnected(
      "Client's computer appears to be off",
      'Their installation is not currently connected to the relay.',
    );
  // The relay has waited for the client in vain.
  const isUnanswered = answer.status === 504 && !retryable;
  return unpackAnswer({ status: answer.status, data: isUnanswered ? { ...fieldsOf(data), unanswered: true } : data });
}

async function askRelay(body: string, credential: string): Promise<{ status: number; content: Buffer }> {
  refuseInDemo('Books on another computer');
  try {
    const answer = await fetch(`${relayUrlOf() ?? 'http://relay.invalid'}/relay/request`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', [credentialHeader]: credential },
      body,
      redirect: 'manual',
      signal: AbortSignal.timeout(relayTimeoutMs),
    });
    return { status: answer.status, content: await readContent(answer) };
  } catch (error) {
    console.error('[Proxy/relay] Relay request failed:', (error as Error).message);
    throw disconnected(
      'Could not reach the connection relay',
      'The relay service is unavailable. Clients connected over Tailscale are unaffected.',
      error,
    );
  }
}

const neverSent = new Set(['ECONNREFUSED', 'ENOTFOUND', 'EHOSTUNREACH', 'ENETUNREACH', 'UND_ERR_CONNECT_TIMEOUT']);

/** Unless the request surely never left, nobody knows whether the client did what was asked. */
function disconnected(sentence: string, details: string, error?: unknown): Refusal {
  const { code = '' } = ((error as Error | undefined)?.cause ?? {}) as { code?: string };
  const unanswered = error !== undefined && !neverSent.has(code);
  return new Refusal(503, sentence, { details, errorType: 'disconnected', ...(unanswered && { unanswered }) });
}
