// Every request of the page. Screens use `request`; it is also the only module that replaces `window.fetch`.
import { RequestError } from './request-error.ts';
import { isForClient, proxiedBody, remoteClient } from './requests/remote-client.ts';
import { openBooks, state } from './state.ts';
import { readStored } from './storage.ts';

export { RequestError } from './request-error.ts';

/** No answer came to a write, so nobody knows whether it was done. */
export class UnansweredError extends TypeError {
  /** The server recognises the request when it comes again. */
  readonly isRepeatable: boolean;

  constructor(cause: Error, isRepeatable: boolean) {
    super(cause.message, { cause });
    this.isRepeatable = isRepeatable;
  }
}

/** A key for the `request_key` of a body; `ModalBehaviour.save` gets one from the frame. */
export function newRequestKey(): string {
  return crypto.getRandomValues(new Uint32Array(4)).join('-');
}

/**
 * Sends a request for the open company and resolves to the JSON of the answer. A refusal throws `RequestError`
 * and shows nothing; `showFailure` shows it. A body is sent as JSON, a FormData as a form.
 *
 * A GET whose company was changed meanwhile rejects as aborted, which nobody shows: its answer belongs to other
 * books. Answers to writes always arrive.
 */
export async function request<Answer = any>(method: string, path: string, body?: unknown): Promise<Answer> {
  const text = await receive(method, path, body).catch((error) => {
    // A client's installation may have done what it was asked before its answer was lost.
    const isLost = error instanceof TypeError || (error instanceof RequestError && error.body?.unanswered === true);
    if (method.toUpperCase() === 'GET' || !isLost) throw error;
    throw new UnansweredError(error, (body as { request_key?: string } | undefined)?.request_key !== undefined);
  });
  return (text === '' ? null : JSON.parse(text)) as Answer;
}

/** A file that the server answers, with the name that the server gives it, else that of the caller. */
export async function requestFile(method: string, path: string, body?: unknown, name = 'download'): Promise<File> {
  const answer = await send(method, path, body);
  const content = await answer.blob();
  assertStillWanted(method, answer);
  // A page from a client's installation would be one of this page's own once it is opened.
  const type = remoteClient.isOn && /html|xml/.test(content.type) ? 'text/plain' : content.type;
  return new File([content], fileNameOf(answer) ?? name, { type });
}

/** The text of an answer while it arrives, for one that may be larger than what fits into memory. */
export async function requestText(path: string): Promise<ReadableStream<string>> {
  const answer = await send('GET', path, undefined);
  return answer.body!.pipeThrough(new TextDecoderStream());
}

/** Sends a request whose answer is lines of JSON, and yields each of them when it arrives. */
export async function* requestLines(path: string, body: unknown, signal?: AbortSignal): AsyncGenerator<unknown> {
  const headers = { ...getApiHeaders(), Accept: 'application/x-ndjson' };
  const answer = await pageFetch(path, { method: 'POST', headers, body: JSON.stringify(body), signal });
  if (!answer.ok) throw await refusalOf(answer);
  const reader = answer.body!.pipeThrough(new TextDecoderStream()).getReader();
  let rest = '';
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    const lines = (rest + part.value).split('\n');
    rest = lines.pop()!;
    for (const line of lines) yield JSON.parse(line);
  }
}

/** True for a request that was given up on purpose; there is nothing to tell the user. */
export function isAborted(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError';
}

/** The headers of a request for the open company. Forms with files leave the content type to the browser. */
export function getApiHeaders(includeContentType = true): Record<string, string> {
  const headers: Record<string, string> = {};
  if (includeContentType) headers['Content-Type'] = 'application/json';
  const token = readStored('token');
  if (token) headers.Authorization = `Bearer ${token}`;
  // What stays at home in a client's books is asked of the own company.
  const isAway = remoteClient.isOn && remoteClient.connectionId !== null;
  const companyId = isAway ? remoteClient.ownCompany?.id : (state.companyId ?? state.company?.id);
  if (companyId) headers['X-Company-ID'] = String(companyId);
  return headers;
}

/** A request as it went out, for those who judge its answer. */
export interface SentRequest {
  method: string;
  path: string;
  authorization: string | null;
  /** It went to a client's installation. */
  isForClient: boolean;
}

interface AnswerRules {
  /** Sees each answer of this server's own API before the caller does. */
  judgeAnswer(sent: SentRequest, answer: Response): Promise<void>;
  /** Ends the session that sent this authorization. */
  endSession(authorization: string): void;
}

const browserFetch = window.fetch.bind(window);
let rules: AnswerRules | null = null;
let guard: WriteGuard | null = null;
let underWay = 0;

/** Sees each request that may change something, to whichever server, and rejects to keep it in the page. */
export type WriteGuard = (write: Pick<SentRequest, 'method' | 'path'>) => Promise<void> | undefined;

export function guardWrites(writeGuard: WriteGuard): void {
  guard = writeGuard;
}

const unanswered = new Set<AbortController>();

/** For somebody who has waited long enough: writes without an answer fail as if it had been lost. The server may do them yet. */
export function stopWaiting(): void {
  for (const waiting of unanswered) waiting.abort(new TypeError('Given up'));
}

/** For a write that goes to another server: `stopWaiting` gives it up as well. */
export function untilGivenUp<Answer>(write: (signal: AbortSignal) => Promise<Answer>): Promise<Answer> {
  const waiting = new AbortController();
  unanswered.add(waiting);
  return write(waiting.signal).finally(() => unanswered.delete(waiting));
}

/** How many requests have no answer yet. */
export const requestsUnderWay = (): number => underWay;

/** Puts the page's rules around `window.fetch`. */
export function installRequestRules(pageRules: AnswerRules): void {
  rules = pageRules;
  window.fetch = pageFetch;
}

/** The browser's own request function, without the page's rules for answers. */
export async function originalFetch(input: RequestInfo | URL, options?: RequestInit): Promise<Response> {
  await guarded(input, options);
  return browserFetch(input, options);
}

function guarded(input: RequestInfo | URL, options: RequestInit = {}): Promise<void> | undefined {
  const { method, url } = input instanceof Request ? input : { method: 'GET', url: String(input) };
  const sent = (options.method ?? method).toUpperCase();
  return sent === 'GET' || sent === 'HEAD'
    ? undefined
    : guard?.({ method: sent, path: new URL(url, location.href).pathname });
}

/**
 * A request with the session's headers for code that reads the answer itself. Every 401 and 403 ends the session,
 * also where only one action was refused; `request` tells them apart.
 */
export async function authenticatedFetch(url: string, options: RequestInit = {}): Promise<Response> {
  const { Authorization, 'X-Company-ID': companyId } = getApiHeaders(false);
  if (!Authorization) throw new Error('No authentication token available');
  const headers = new Headers(options.headers);
  headers.set('Authorization', Authorization);
  if (companyId) headers.set('X-Company-ID', companyId);
  const answer = await pageFetch(url, { ...options, headers });
  if (answer.status !== 401 && answer.status !== 403) return answer;
  rules?.endSession(Authorization);
  throw new Error('SESSION_EXPIRED');
}

async function pageFetch(input: RequestInfo | URL, options: RequestInit = {}): Promise<Response> {
  underWay += 1;
  try {
    const asking = guarded(input, options);
    if (asking) await asking;
    const isRemote = isForClient(input);
    const answer = await (isRemote
      ? browserFetch('/api/accountant-access/proxy', {
          method: 'POST',
          headers: getApiHeaders(),
          body: proxiedBody(input, options),
          signal: options.signal,
        })
      : browserFetch(input, options));
    const sent = describe(input, options);
    if (sent) await rules?.judgeAnswer({ ...sent, isForClient: isRemote }, answer);
    return answer;
  } finally {
    underWay -= 1;
  }
}

/** Null for what is not this server's API. */
function describe(input: RequestInfo | URL, options: RequestInit): Omit<SentRequest, 'isForClient'> | null {
  const original = input instanceof Request ? input : null;
  const address = new URL(original?.url ?? String(input), location.href);
  if (address.origin !== location.origin || !address.pathname.startsWith('/api/')) return null;
  const headers = new Headers(options.headers ?? original?.headers);
  return {
    method: (options.method ?? original?.method ?? 'GET').toUpperCase(),
    path: address.pathname,
    authorization: headers.get('Authorization'),
  };
}

const booksOfAnswer = new WeakMap<Response, number>();

async function receive(method: string, path: string, body: unknown): Promise<string> {
  const answer = await send(method, path, body);
  const text = await answer.text();
  assertStillWanted(method, answer);
  return text;
}

async function send(method: string, path: string, body: unknown): Promise<Response> {
  const books = openBooks();
  const isForm = body instanceof FormData;
  const headers = getApiHeaders(!isForm && body !== undefined);
  const waiting = new AbortController();
  if (method.toUpperCase() !== 'GET') unanswered.add(waiting);
  const answer = await pageFetch(path, {
    method,
    headers,
    body: isForm ? body : body === undefined ? undefined : JSON.stringify(body),
    signal: waiting.signal,
  }).finally(() => unanswered.delete(waiting));
  booksOfAnswer.set(answer, books);
  if (answer.ok) return answer;
  const refusal = await refusalOf(answer);
  assertStillWanted(method, answer);
  // Somebody who signs in again above the page is still its user.
  const hadSession = headers.Authorization !== undefined || state.user !== null;
  refusal.endedSession = refusal.body?.accessEnded === true || (hadSession && readStored('token') === null);
  throw refusal;
}

function assertStillWanted(method: string, answer: Response): void {
  if (method.toUpperCase() === 'GET' && booksOfAnswer.get(answer) !== openBooks())
    throw new DOMException('Another company was opened', 'AbortError');
}

/** The error that a refused answer stands for. */
export async function refusalOf(answer: Response): Promise<RequestError> {
  const text = await answer.text();
  try {
    const body = JSON.parse(text);
    return new RequestError(answer.status, body.error || body.message || 'Request failed', body);
  } catch {
    return new RequestError(answer.status, `HTTP ${answer.status}: ${answer.statusText}`, text);
  }
}

function fileNameOf(answer: Response): string | null {
  const disposition = answer.headers.get('Content-Disposition') ?? '';
  const encoded = /filename\*=UTF-8''([^;]+)/i.exec(disposition)?.[1];
  if (encoded) return decodeURIComponent(encoded);
  return /filename="?([^";]+)"?/i.exec(disposition)?.[1] ?? null;
}
