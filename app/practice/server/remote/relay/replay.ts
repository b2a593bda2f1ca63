// What arrives over the relay is asked of this very server, so that it passes the same checks as a request over the private
// network.
import { fieldsOf } from '../../../../frame/common/field-rules.ts';
import { isRemoteEndpointEverAllowed } from '../../remote-allow-list.ts';
import { credentialHeader } from '../../remote-callers.ts';
import { randomCode } from '../random-code.ts';
import { packAnswer, type ReplayResult, readContent } from './envelope.ts';

const timeoutMs = 25_000;
/**
 * Names the way: nothing that was passed on counts as a program of this computer. Nobody outside knows it, or they could
 * guess codes as if each guess came over the relay from somebody else.
 */
const relayMark = `1.1 relay-${randomCode(16)}`;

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
  const hasBody = payload !== undefined && payload !== null && method !== 'GET';
  try {
    const headers: Record<string, string> = {
      'Content-Type': 'application/json',
      'X-Remote-Access': 'true',
      Via: relayMark,
    };
    // Whoever knows the connection can send anything, also what is no text and can't become one.
    if (accountantCredential) headers[credentialHeader] = String(accountantCredential);
    if (targetCompanyId) headers['X-Remote-Company-Id'] = String(targetCompanyId);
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
      content: await readContent(answer),
    });
  } catch (error) {
    console.error('[Relay Agent] Local execution failed:', (error as Error).message);
    return { status: 502, data: { error: 'Local request failed', errorType: 'local_error', unanswered: true } };
  }
}
