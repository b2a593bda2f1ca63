// The maker's cloud service does what an installation can't do by itself: it talks to banks, and shows customers what they
// are to sign. This is the one way there, for all areas.
import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { fieldsOf } from '../common/field-rules.ts';
import { branding, supportServiceUrl } from './branding.ts';
import { database, type Runner } from './database.ts';
import { refuseInDemo } from './demo.ts';
import { decryptOrPlain } from './encryption.ts';
import { forbidden, Refusal } from './refusal.ts';
import type { SchemaSection } from './schema.ts';

export interface CloudAnswer {
  ok: boolean;
  status: number;
  /** The answer's JSON; an empty object where it is none. */
  body: unknown;
  /** The answer as it came, for sound, files and texts: `content.toString()`. */
  content: Buffer;
}

/** Why no answer came. */
export class CloudFailure extends Error {
  readonly errorType: 'timeout' | 'connection_refused' | 'network';

  constructor(message: string, errorType: CloudFailure['errorType']) {
    super(message);
    this.errorType = errorType;
  }
}

interface Attempts {
  /** After the first one. */
  retries: number;
  /** Of each attempt. */
  timeoutMs: number;
  pauseMs(attempt: number): number;
  /** Which answers are worth another attempt, beside none at all. */
  isPassing(status: number): boolean;
}

export interface CloudCall extends Partial<Attempts> {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  body?: object;
  /** Beside the usual ones, or in their place. */
  headers?: Record<string, string>;
  /**
   * Where another of the maker's services listens, in place of the one of `ADMIN_PANEL_URL`. It learns the installation's
   * credential, so it comes from the settings and never from a request.
   */
  baseUrl?: string;
  /**
   * The service does the same key's work once. All attempts of a call share one; whoever may call again for the same
   * thing brings it.
   */
  requestKey?: string;
  /** Ends the call. */
  signal?: AbortSignal;
  /** Visitors of the hosted demo may cause it, too. */
  inDemo?: boolean;
}

/**
 * Answers whatever the service answers, refusals too; rejects with a `CloudFailure` when no answer came. Nothing secret
 * belongs into the path: addresses end up in the logs of whatever stands in between. The installation's credential travels
 * in a header by itself.
 */
export async function callCloud(path: string, call: CloudCall = {}): Promise<CloudAnswer> {
  const { method = 'GET', body, headers = {}, baseUrl, requestKey = randomUUID(), signal, inDemo, ...attempts } = call;
  if (!inDemo) refuseInDemo('What needs a service outside');
  const address = (baseUrl || supportServiceUrl())?.replace(/\/+$/, '');
  if (!address) throw new CloudFailure('No cloud service is set up (ADMIN_PANEL_URL)', 'connection_refused');
  const sent = new Headers({
    'Content-Type': 'application/json',
    'Idempotency-Key': requestKey,
    ...(await identify()),
  });
  for (const [name, value] of Object.entries(headers)) sent.set(name, value);
  return fetchWithRetry(
    address + path,
    { method, headers: sent, body: body && JSON.stringify(body), signal },
    attempts,
  );
}

/** Repeats a request that got no answer. An answer is an answer, whatever its status. */
export async function fetchWithRetry(
  url: string,
  request: RequestInit,
  { retries = 2, timeoutMs = 30_000, pauseMs = growingPauseMs, isPassing = () => false }: Partial<Attempts> = {},
): Promise<CloudAnswer> {
  for (let attempt = 0; ; attempt++) {
    try {
      const signals = [AbortSignal.timeout(timeoutMs), request.signal ?? []].flat();
      const response = await fetch(url, { ...request, signal: AbortSignal.any(signals) });
      const content = Buffer.from(await response.arrayBuffer());
      const answer = { ok: response.ok, status: response.status, body: readJson(content), content };
      if (attempt >= retries || !isPassing(answer.status)) return answer;
    } catch (error) {
      if (attempt >= retries || request.signal?.aborted) throw failureOf(error as Error);
    }
    await delay(pauseMs(attempt));
  }
}

const growingPauseMs = (attempt: number) => Math.min(1000 * 2 ** attempt, 5000);

function readJson(content: Buffer): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(content)) ?? {};
  } catch {
    return {};
  }
}

function failureOf(error: Error & { code?: string; cause?: unknown }): CloudFailure {
  if (error.name === 'TimeoutError')
    return new CloudFailure('Request timed out - admin panel did not respond', 'timeout');
  const cause = fieldsOf(error.cause instanceof Error ? { ...error.cause, message: error.cause.message } : {});
  const isRefused = [error.code, cause.code].some((code) => code === 'ECONNREFUSED' || code === 'ENOTFOUND');
  return new CloudFailure(String(cause.message || error.message), isRefused ? 'connection_refused' : 'network');
}

/**
 * The service's refusal for the page. A 401 or 403 is about this installation; passed on bare, it would sign the user out.
 */
export function refusalOfCloud(status: number, sentence: string, flags?: Record<string, unknown>): Refusal {
  return status === 401 || status === 403 ? forbidden(sentence, flags) : new Refusal(status, sentence, flags);
}

/** For the page, where no answer came. */
export function unreachable(failure: Error): Refusal {
  if (failure instanceof Refusal) return failure;
  const isSlow = failure instanceof CloudFailure && failure.errorType === 'timeout';
  const errorType = isSlow ? 'timeout' : 'service_unavailable';
  const sentence = 'The service could not be reached. Check the internet connection and try again.';
  return new Refusal(isSlow ? 504 : 503, sentence, { errorType, retryable: true });
}

export interface InstallationConfig {
  installation_id: string | null;
  /** Proves the installation to the service. It leaves the server for nowhere else. */
  installation_credential: string | null;
}

/** Who this installation is for the cloud service. Settings go before what the database holds; either may be missing. */
export async function getInstallationConfig(client: Runner = database): Promise<InstallationConfig> {
  const { rows } = await client.query<InstallationConfig>(
    `SELECT installation_id, installation_credential FROM installation_config WHERE status = 'active' ORDER BY id LIMIT 1`,
  );
  return {
    installation_id: rows[0]?.installation_id || null,
    installation_credential:
      process.env.INSTALLATION_CREDENTIAL || decryptOrPlain(rows[0]?.installation_credential) || null,
  };
}

/** Whether the cloud service would know the installation. Without that there is nothing to ask it about banks. */
export async function isKnownToCloud(): Promise<boolean> {
  return supportServiceUrl() !== null && (await getInstallationConfig()).installation_credential !== null;
}

async function identify(): Promise<Record<string, string>> {
  const { installation_id: id, installation_credential: credential } = await getInstallationConfig();
  const headers = {
    'X-Corvanta-App-Key': process.env.ADMIN_PANEL_APP_KEY,
    'X-App-Brand': branding.app.nameTechnical,
    'X-Installation-Id': id,
    'X-Corvanta-Install-Id': id,
    'X-Corvanta-Install-Credential': credential,
  };
  return Object.fromEntries(Object.entries(headers).filter((header): header is [string, string] => !!header[1]));
}

export const installationSchema: SchemaSection = {
  name: 'Installation identity',
  run: `
    CREATE TABLE IF NOT EXISTS installation_config (
      id SERIAL PRIMARY KEY,
      installation_id TEXT,
      installation_credential TEXT, -- encrypted
      integration_relay_url TEXT,
      app_brand TEXT,
      status TEXT NOT NULL DEFAULT 'active',
      created_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );`,
  tables: { installation_config: { kind: 'installation', encrypted: ['installation_credential'] } },
};
