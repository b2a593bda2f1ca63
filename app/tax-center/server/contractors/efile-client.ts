// The one way to TaxBandits, the service that files 1099 forms with the IRS, with the company's own account there. Each call
// gets a token of its own.

import { createHmac } from 'node:crypto';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { refuseInDemo } from '../../../frame/server/demo.ts';
import { decryptOrPlain } from '../../../frame/server/encryption.ts';
import { maskOf } from '../../../frame/server/identity-numbers.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { numberSetting } from '../../../frame/server/settings.ts';
import { isProduction, readSettings, type SettingsRow } from './payer-settings.ts';

export type Reply = Record<string, unknown>;

/** No usable answer came. `isUnclear`: the service may have done what it was asked for. */
export class ServiceFailure extends Refusal {
  readonly isUnclear: boolean;

  constructor(sentence: string, isUnclear = false) {
    super(500, sentence);
    this.isUnclear = isUnclear;
  }
}

const unconfigured = 'TaxBandits API credentials not configured. Go to 1099 Center → Payer Settings to set them up.';

export async function getTaxBanditsSettings(companyId: number): Promise<SettingsRow> {
  const settings = await readSettings(database, companyId);
  if (!settings?.tb_client_id || !settings.tb_client_secret || !settings.tb_user_token)
    throw new ServiceFailure(unconfigured);
  return settings;
}

export function getTaxBanditsBaseUrl(environment: string | null | undefined): string {
  const address = isProduction({ tb_environment: environment })
    ? process.env.TAXBANDITS_API_URL || 'https://api.taxbandits.com/v1.7.3'
    : process.env.TAXBANDITS_SANDBOX_API_URL || 'https://testapi.taxbandits.com/v1.7.3';
  return `${address.replace(/\/+$/, '')}/`;
}

function signInUrl(settings: SettingsRow): string {
  const host = isProduction(settings)
    ? process.env.TAXBANDITS_AUTH_URL || 'https://oauth.expressauth.net'
    : process.env.TAXBANDITS_SANDBOX_AUTH_URL || 'https://testoauth.expressauth.net';
  return `${host.replace(/\/+$/, '')}/v2/tbsauth`;
}

export async function getTaxBanditsToken(settings: SettingsRow): Promise<string> {
  const reply = await ask(signInUrl(settings), { headers: { Authentication: signedRequest(settings) } });
  const { StatusCode, AccessToken, StatusMessage } = reply;
  if (StatusCode === 200 && typeof AccessToken === 'string' && AccessToken) return AccessToken;
  throw new ServiceFailure(`TaxBandits auth failed: ${StatusMessage || 'Unknown error'}`);
}

function signedRequest({ tb_client_id: clientId, tb_client_secret, tb_user_token }: SettingsRow): string {
  const part = (content: object) => Buffer.from(JSON.stringify(content)).toString('base64url');
  const claims = { iss: clientId, sub: clientId, aud: readKey(tb_user_token), iat: Math.floor(Date.now() / 1000) };
  const content = `${part({ alg: 'HS256', typ: 'JWT' })}.${part(claims)}`;
  return `${content}.${createHmac('sha256', readKey(tb_client_secret)).update(content).digest('base64url')}`;
}

/** Keys that came with the books of another installation can't be read here. */
function readKey(stored: string | null | undefined): string {
  try {
    return decryptOrPlain(stored) ?? '';
  } catch {
    throw new ServiceFailure(unconfigured);
  }
}

/** Answers whatever the service says, refusals too, but never a contractor's number. Throws a `ServiceFailure`. */
export async function callTaxBandits(
  settings: SettingsRow,
  method: 'GET' | 'POST' | 'DELETE',
  path: string,
  body?: object,
): Promise<Reply> {
  let token: string;
  try {
    token = await getTaxBanditsToken(settings);
  } catch (error) {
    // Nothing was asked for yet.
    throw new ServiceFailure((error as Error).message);
  }
  const headers = { Authorization: `Bearer ${token}`, ...(body && { 'Content-Type': 'application/json' }) };
  const reply = await ask(getTaxBanditsBaseUrl(settings.tb_environment) + path, {
    method,
    headers,
    body: body && JSON.stringify(body),
  });
  return withoutNumbers(reply);
}

async function ask(url: string, request: RequestInit): Promise<Reply> {
  refuseInDemo('Filing forms online');
  const timeoutMs = numberSetting('TAXBANDITS_TIMEOUT_MS', 60_000);
  try {
    const response = await fetch(url, { ...request, signal: AbortSignal.timeout(timeoutMs) });
    const reply = fieldsOf(JSON.parse(await response.text()));
    // A gateway that lost patience answers in JSON too, and says nothing of what the service has done.
    const status = typeof reply.StatusCode === 'number' ? reply.StatusCode : response.status;
    if (status < 500) return reply;
    throw new Error(`it reports a failure of its own (${status})`);
  } catch (error) {
    const { code } = fieldsOf((error as Error).cause);
    const wasReached = code !== 'ECONNREFUSED' && code !== 'ENOTFOUND';
    const reason = wasReached ? reasonOf(error as Error) : 'it could not be reached';
    throw new ServiceFailure(`TaxBandits did not answer: ${reason}`, wasReached);
  }
}

function reasonOf(error: Error): string {
  if (error.name === 'TimeoutError') return 'it took too long';
  return error instanceof SyntaxError ? 'its answer could not be read' : error.message;
}

const numbers = /\b(\d{3}-?\d{2}-?\d{4}|\d{2}-\d{7})\b/g;

/** Complaints quote what they complain about. Ids and links have digits of their own. */
function withoutNumbers(reply: Reply): Reply {
  return JSON.parse(JSON.stringify(reply), (name, value) =>
    typeof value !== 'string' || /(Id|Url)$/.test(name) || value.startsWith('http')
      ? value
      : value.replace(numbers, maskOf),
  );
}

/** The service's refusal for the page. */
export function refusalOf(reply: Reply, otherwise: string): Refusal {
  const { StatusMessage, Errors } = reply;
  return badRequest(typeof StatusMessage === 'string' && StatusMessage ? StatusMessage : otherwise, {
    details: Errors ?? reply,
  });
}
