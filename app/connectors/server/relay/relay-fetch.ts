// The one way to the maker's integration relay. It holds the tokens of shops and other services, keeps what they report while
// this server is off, and fetches their records when asked.
import { callCloud } from '../../../frame/server/cloud.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { storableJson } from './storable-json.ts';

export interface RelayAnswer {
  ok: boolean;
  status: number;
  /** Null when the answer is empty or no JSON. */
  json: unknown;
  text: string;
}

export interface RelayCall {
  method?: 'GET' | 'POST';
  body?: object;
  /** Beside the usual ones, or in their place. */
  headers?: Record<string, string>;
  timeoutMs?: number;
}

const ownBrand = 'corvanta-pro';

/** By the brand's technical name. */
export const DEFAULT_RELAY_HOSTS: Readonly<Record<string, string>> = {
  [ownBrand]: 'https://relay.corvanta.example',
  velmora: 'https://relay.velmora.example',
};

const usualTimeoutMs = 15_000;

/**
 * Answers whatever the relay answers, refusals too; rejects when it can't be reached in time, or when this installation has no
 * identity yet. The installation's id is no secret, so its credential travels along.
 */
export async function relayFetch(path: string, call: RelayCall = {}): Promise<RelayAnswer> {
  const { timeoutMs = usualTimeoutMs, headers, ...request } = call;
  const baseUrl = await getRelayBaseUrl();
  const { ok, status, content } = await callCloud(path, {
    ...request,
    baseUrl,
    headers: { 'X-Corvanta-Install-Id': await getInstallId(), ...headers },
    timeoutMs,
    retries: 0,
    // Whoever reviews the apps of shops connects one to the demo, if it is known there.
    inDemo: Boolean(process.env.DEMO_RELAY_INSTALL_ID),
  });
  const text = content.toString();
  return { ok, status, json: readJson(text), text };
}

function readJson(text: string): unknown {
  try {
    return JSON.parse(storableJson(text));
  } catch {
    return null;
  }
}

interface Identity {
  installation_id: string | null;
  integration_relay_url: string | null;
  app_brand: string | null;
}

/** Read anew for each call: an address that was delivered meanwhile counts at once. */
export async function getRelayBaseUrl(client: Runner = database): Promise<string> {
  if (process.env.INTEGRATION_RELAY_URL) return process.env.INTEGRATION_RELAY_URL;
  const identity = await readIdentity(client).catch(() => null);
  if (identity?.integration_relay_url) return identity.integration_relay_url;
  const brand = identity ? identity.app_brand || process.env.APP_BRAND || ownBrand : ownBrand;
  return Object.hasOwn(DEFAULT_RELAY_HOSTS, brand) ? DEFAULT_RELAY_HOSTS[brand]! : DEFAULT_RELAY_HOSTS[ownBrand]!;
}

export async function getInstallId(client: Runner = database): Promise<string> {
  // The hosted demo is known to the relay under a name of its own.
  if (process.env.DEMO_MODE === 'true' && process.env.DEMO_RELAY_INSTALL_ID) return process.env.DEMO_RELAY_INSTALL_ID;
  const id = (await readIdentity(client))?.installation_id;
  if (!id)
    throw badRequest(
      'Connections are not available yet: this installation has not been registered with the connection service.',
    );
  return id;
}

async function readIdentity(client: Runner): Promise<Identity | undefined> {
  const { rows } = await client.query<Identity>(
    `SELECT installation_id, integration_relay_url, app_brand FROM installation_config
     WHERE status = 'active' ORDER BY id LIMIT 1`,
  );
  return rows[0];
}
