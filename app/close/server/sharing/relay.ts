// The maker's service that keeps a copy of a shared pack behind its link. Nothing but that copy leaves the installation.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type CloudCall, callCloud, refusalOfCloud } from '../../../frame/server/cloud.ts';
import { Refusal } from '../../../frame/server/refusal.ts';

/**
 * The sentences below spell out 8 MB themselves, so they have to change along with this.
 */
const MAX_UPLOAD_BYTES = 8 * 1024 * 1024;
const [ordinaryMs, quickMs] = [30_000, 5000];

interface RelayCall extends Pick<CloudCall, 'method' | 'body' | 'requestKey'> {
  /** For what somebody waits for that can do without. */
  isQuick?: boolean;
}

/** `flags.offline`: it may work later. `flags.gone`: the link is no more. */
export async function callRelay(
  path: string,
  { isQuick = false, ...call }: RelayCall,
): Promise<Record<string, unknown>> {
  // Whatever makes the call itself fail becomes a 503 that may be tried again; answers with an
  // error status are sorted out below.
  const answer = await callCloud(`/api/relay/board-packs${path}`, {
    ...call,
    retries: isQuick ? 0 : 1,
    timeoutMs: isQuick ? quickMs : ordinaryMs,
  }).catch(() => {
    const sentence = 'The sharing service could not be reached. Check the internet connection and try again.';
    throw new Refusal(503, sentence, { offline: true });
  });
  const body = fieldsOf(answer.body);
  if (answer.ok) return body;
  // The service's own words come before ours, `error` before `message`.
  const said = [body.error, body.message].find((text) => typeof text === 'string' && text !== '') as string | undefined;
  const { status } = answer;
  if (status === 413) {
    const sentence = 'This pack is too large to share (the limit is 8 MB). A large logo is the usual cause.';
    throw new Refusal(413, said ?? sentence);
  }
  if (status === 404 || status === 410)
    throw new Refusal(status, said ?? 'This link no longer exists on the sharing service.', { gone: true });
  // Too many requests and failures of the service count like being offline, so `syncShare` marks
  // the link for another try instead of giving up on this copy.
  if (status === 429 || status >= 500) {
    const sentence = `The sharing service is unavailable (HTTP ${status}). Try again shortly.`;
    throw new Refusal(503, said ?? sentence, { offline: true });
  }
  const isDenied = status === 401 || status === 403;
  // Other refusals are narrowed to two statuses: 401 and 403 become 403, and a 409, for example,
  // becomes 400.
  throw refusalOfCloud(isDenied ? 403 : 400, said ?? `The sharing service refused the request (HTTP ${status}).`);
}

/**
 * Counts the bytes of the JSON, not its characters. Exactly 8 MB still passes; 8,912,896 bytes are
 * refused as 8.5 MB.
 */
export function checkSize(payload: object): void {
  const bytes = Buffer.byteLength(JSON.stringify(payload));
  if (bytes <= MAX_UPLOAD_BYTES) return;
  const size = (bytes / 1024 / 1024).toFixed(1);
  throw new Refusal(
    413,
    `This pack is ${size} MB, over the 8 MB sharing limit. A large company logo is the usual cause; a smaller logo file will bring it under the limit.`,
  );
}

export const linkPath = (token: string): string => `/${encodeURIComponent(token)}`;
