// What arrives over the relay is asked of this very server, so that it passes the same checks as a request over the private
// network.
import { fieldsOf } from '../../../../frame/common/field-rules.ts';
import { isRemoteEndpointEverAllowed } from '../../remote-allow-list.ts';
import { credentialHeader } from '../../remote-callers.ts';
import { packAnswer, type ReplayResult } from './envelope.ts';

const timeoutMs = 25_000;
/** Names the way: nothing that was passed on counts as a program of this computer. */
const relayMark = '1.1 connection-relay';

let port = 0;

/** Told when the server listens. */
export function replayAt(openPort: number): void {
  port = openPort;
}

export const cameOverRelay = (headers: Record<string, string | undefined>): boolean => headers.via === relayMark;

/** Never rejects. Neither requests nor answers are logged: they carry the books. */
export async function executeLocally(relayed: unknown): Promise<ReplayResult> {
  const { endpoint, method = 'GET', payload, targetCompanyId, accountantCredential } = fieldsOf(relayed);
  if (!isRemoteEndpointEverAllowed(endpoint))
    return { status: 403, data: { error: 'Endpoint not allowed for remote access', permissionDenied: true } };
  const headers: Record<string, string> = {
    'Content-Type': 'application/json',
    'X-Remote-Access': 'true',
    Via: relayMark,
  };
  if (accountantCredential) headers[credentialHeader] = String(accountantCredential);
  if (targetCompanyId) headers['X-Remote-Company-Id'] = String(targetCompanyId);
  const hasBody = payload !== undefined && payload !== null && method !== 'GET';
  try {
    const answer = await fetch(`http://127.0.0.1:${port}${endpoint}`, {
      method: String(method),
      headers,
      body: hasBody ? JSON.stringify(payload) : undefined,
      redirect: 'manual',
      signal: AbortSignal.timeout(timeoutMs),
    });
    return await packAnswer({
      status: answer.status,
      type: answer.headers.get('content-type') ?? '',
      disposition: answer.headers.get('content-disposition'),
      content: Buffer.from(await answer.arrayBuffer()),
    });
  } catch (error) {
    console.error('[Relay Agent] Local execution failed:', (error as Error).message);
    return { status: 502, data: { error: 'Local request failed', errorType: 'local_error', unanswered: true } };
  }
}
