// How a company's connection to an outside account begins: the relay keeps its keys, and this server a reference to them.

import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refusalOfCloud, unreachable } from '../../../frame/server/cloud.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { relayFetch } from '../relay/relay-fetch.ts';
import { findProvider, listingOf } from './providers.ts';

/** A connection as the relay describes it. */
interface RemoteConnection {
  /**
   * The name that the relay and this server share for a connection. It is stored as
   * `relay_install_id`, and later answers are matched by it.
   */
  connection_ref: string;
  status: 'pending' | 'active' | 'refused';
  account_id: string | null;
  display_name: string | null;
  settings: Record<string, unknown>;
  access_token: string | null;
}

/**
 * The part of a connection that callers get, without its tokens. The query in `activate` returns
 * just these columns, so the two must change together.
 */
export interface Connection {
  id: number;
  provider_slug: string;
  status: string;
  display_name: string | null;
}

/** Answers the page on which the user allows the connection. It waits until `completePendingConnections` finds it allowed. */
export async function beginConnection(
  author: Author,
  slug: string,
): Promise<{ connection_id: number; authorize_url: string }> {
  const { name } = await requireConnectable(slug);
  // A provider with a listing cannot be started from here. The user installs it there and comes
  // back with a code for `claimConnection`.
  const listing = listingOf(slug);
  if (listing)
    throw badRequest(`${name} is installed from its own marketplace first. It then shows a code to connect with.`, {
      requires_marketplace_install: true,
      listing_url: listing,
    });
  const answer = fieldsOf(await askRelay('connect', { provider: slug, company_ref: String(author.companyId) }, name));
  // Both values are checked before the row is written, so an unusable answer leaves no connection
  // waiting.
  const [reference, authorizeUrl] = [readText(answer.connection_ref), readWebAddress(answer.authorize_url)];
  if (!reference || !authorizeUrl)
    throw new Refusal(502, `${name} cannot be connected just now. Please try again later.`);
  // The row has no outside account yet. `activate` finds it again by its reference and fills that
  // in.
  const { rows } = await database.query<{ id: number }>(
    `INSERT INTO integration_connections (company_id, provider_slug, relay_install_id, created_by_user_id)
     VALUES ($1, $2, $3, $4) RETURNING id`,
    [author.companyId, slug, reference, author.userId],
  );
  return { connection_id: rows[0]!.id, authorize_url: authorizeUrl };
}

/** Connects with the code that the provider's marketplace has shown. */
export async function claimConnection(author: Author, slug: string, claimCode: unknown): Promise<Connection> {
  const { name } = await requireConnectable(slug);
  // Case, spaces and hyphens do not matter: "abcde 12345" becomes ABCDE12345 and is sent as
  // ABCDE-12345. A missing code has no length and gets the same refusal as one that is too short.
  const code = readText(claimCode)
    ?.toUpperCase()
    .replace(/[^A-Z0-9]/g, '');
  if (code?.length !== 10) throw badRequest('That code does not look right. It is 10 characters, like ABCDE-12345.');
  const claim_code = `${code.slice(0, 5)}-${code.slice(5)}`;
  const answer = await askRelay('claim', { provider: slug, company_ref: String(author.companyId), claim_code }, name);
  // A code must lead to an active connection at once. Nothing was stored for it before, so there
  // is no waiting row that a later look could complete.
  const remote = readRemote(answer);
  if (remote?.status !== 'active')
    throw new Refusal(502, `${name} has not confirmed the connection. Please try again.`);
  return transaction((client) => activate(client, author, slug, remote));
}

/** Looks whether connections that were begun here have been allowed meanwhile. Answers those that have. */
export async function completePendingConnections(author: Author): Promise<Connection[]> {
  const { rows: waiting } = await database.query<{ provider_slug: string; relay_install_id: string }>(
    `SELECT provider_slug, relay_install_id FROM integration_connections
     WHERE company_id = $1 AND status = 'pending' AND relay_install_id IS NOT NULL ORDER BY id`,
    [author.companyId],
  );
  // Without this, the relay would be asked about an empty list each time nothing is waiting.
  if (waiting.length === 0) return [];
  const references = waiting.map((connection) => connection.relay_install_id);
  const answer = fieldsOf(await askRelay('connections', { connection_refs: references }, 'The service'));
  const completed: Connection[] = [];
  for (const given of Array.isArray(answer.connections) ? answer.connections : []) {
    const remote = readRemote(given);
    // Only connections that were asked about count, and the provider is taken from the stored row,
    // not from the answer.
    const begun = waiting.find((connection) => connection.relay_install_id === remote?.connection_ref);
    if (!begun || !remote) continue;
    // A refused connection is removed. One that is still pending matches neither condition and is
    // asked about again next time.
    if (remote.status === 'refused') await forget(author.companyId, remote.connection_ref);
    // Each activation has its own transaction, so those already completed stay so if a later one
    // fails.
    if (remote.status === 'active')
      completed.push(await transaction((client) => activate(client, author, begun.provider_slug, remote)));
  }
  return completed;
}

async function forget(companyId: number, reference: string): Promise<void> {
  // The condition on the status spares a connection that has become active since the list was
  // read.
  await database.query(
    "DELETE FROM integration_connections WHERE company_id = $1 AND relay_install_id = $2 AND status = 'pending'",
    [companyId, reference],
  );
}

/**
 * The same account connected again continues its earlier connection, whose links know what has reached the books already.
 */
async function activate(
  client: Transaction,
  { companyId, userId, actor }: Author,
  slug: string,
  remote: RemoteConnection,
): Promise<Connection> {
  const { connection_ref: reference, account_id, display_name, settings, access_token } = remote;
  // The lock lasts until the transaction ends and covers one company. Two activations at once
  // could otherwise both find no earlier connection and each insert one for the same account.
  await client.query("SELECT pg_advisory_xact_lock(hashtext('integration connections'), $1)", [companyId]);
  // This finds the connections that already have an account, in any status, and the one begun
  // under this reference. A disconnected one is therefore found too and can be continued.
  const { rows: known } = await client.query<{ id: number; external_account: string | null }>(
    `SELECT id, external_account FROM integration_connections
     WHERE company_id = $1 AND provider_slug = $2 AND (external_account IS NOT NULL OR relay_install_id = $3) ORDER BY id`,
    [companyId, slug, reference],
  );
  const account = accountKey(account_id);
  // Without an account id nothing counts as the same account, since two missing ids would
  // otherwise look equal.
  const earlier = known.find((connection) => account !== null && accountKey(connection.external_account) === account);
  // If connection 12 has this account and 30 was begun for the new attempt, 30 is deleted and 12
  // takes over its reference. The last condition keeps 12 when it already has that reference.
  if (earlier)
    await client.query(
      'DELETE FROM integration_connections WHERE company_id = $1 AND relay_install_id = $2 AND id <> $3',
      [companyId, reference, earlier.id],
    );
  // The query lets a row without an account through only if it has this reference, so this can
  // only be the one just begun.
  const begun = known.find((connection) => connection.external_account === null);
  // The earlier connection goes first because its id is what the links hang on. A new row is
  // needed mainly after a claim, which has begun none.
  const id = earlier?.id ?? begun?.id ?? (await insertConnection(client, companyId, slug, userId));
  // A missing display name keeps the old one, and new settings are laid over the old, so keys that
  // were not sent survive. The tokens are replaced and the error count starts again at 0, so
  // nothing of the former access remains.
  const { rows } = await client.query<Connection>(
    `UPDATE integration_connections SET status = 'active', relay_install_id = $2, external_account = $3,
       display_name = COALESCE($4, display_name), settings = settings || $5::jsonb, access_token_encrypted = $6,
       refresh_token_encrypted = NULL, activated_at = now(), last_error = NULL, error_count = 0, updated_at = now()
     WHERE id = $1 RETURNING id, provider_slug, status, display_name`,
    [id, reference, account_id, display_name, JSON.stringify(settings), encrypt(access_token)],
  );
  const [connection] = rows;
  const summary = `${slug} connected: ${display_name ?? account_id ?? reference}`;
  auditChange(client, companyId, actor, 'integration', id, 'connect', summary);
  return connection!;
}

/**
 * The row is inserted without reference or account. `activate` adds both in the same transaction,
 * so nobody else sees it half filled.
 */
async function insertConnection(client: Transaction, companyId: number, slug: string, userId: number | null) {
  const { rows } = await client.query<{ id: number }>(
    'INSERT INTO integration_connections (company_id, provider_slug, created_by_user_id) VALUES ($1, $2, $3) RETURNING id',
    [companyId, slug, userId],
  );
  return rows[0]!.id;
}

/** The core of an account's id, by which its forms can be compared: some services write it in base64, with a path before it. */
export function accountKey(id: unknown): string | null {
  // "MTIz" is base64 for 123 and gives the key 123. Plain "123" also looks like base64 but does
  // not decode to digits, so the text itself is the key, and the two compare as equal. Both sides
  // of a comparison must pass through here.
  const text = readText(id);
  if (!text) return null;
  const decoded = /^[A-Za-z0-9+/_-]+=*$/.test(text) ? Buffer.from(text, 'base64').toString('latin1') : '';
  return /^(?:gid:\/\/[^/]+\/Account\/)?(\d+)$/.exec(decoded)?.[1] ?? text;
}

async function requireConnectable(slug: string): Promise<{ name: string }> {
  const provider = await findProvider(slug);
  if (!provider) throw notFound('There is no such integration');
  if (!provider.connectable) throw badRequest(`${provider.name} is not connected here.`);
  return provider;
}

/** Asks for a connection, and words whatever goes wrong for the user. */
async function askRelay(step: 'connect' | 'claim' | 'connections', body: object, name: string): Promise<unknown> {
  // A refusal already has words for the user and passes unchanged. Any other failure means that
  // the relay was not reached and is worded as such.
  const { ok, status, json } = await relayFetch(`/api/integration-relay/${step}`, { method: 'POST', body }).catch(
    (error: Error) => {
      throw error instanceof Refusal ? error : unreachable(error);
    },
  );
  if (ok) return json;
  // The relay's own sentence goes first, then the one listed here for its error code, then a
  // general one with the provider's name. An answer with only `code_expired` thus still tells the
  // user to get a new code.
  const sentence = readText(fieldsOf(json).message) ?? refusals[String(fieldsOf(json).error)];
  throw refusalOfCloud(status, sentence ?? `${name} could not be connected just now. Please try again later.`);
}

const refusals: Record<string, string | undefined> = {
  invalid_code: 'This code is not known. Copy it once more from the page that showed it.',
  code_expired: 'This code has expired. Open the page that showed it again for a new one.',
  code_used: 'This code was used already. Open the page that showed it again for a new one.',
};

/**
 * Without a reference an answer cannot be matched to anything and gives null. Other fields may be
 * missing. A status other than active or refused changes nothing, since callers compare with just
 * those two words.
 */
function readRemote(given: unknown): RemoteConnection | null {
  const fields = fieldsOf(given);
  const connection_ref = readText(fields.connection_ref);
  if (!connection_ref) return null;
  return {
    connection_ref,
    status: fields.status as RemoteConnection['status'],
    account_id: readText(fields.account_id),
    display_name: readText(fields.display_name),
    settings: fieldsOf(fields.settings),
    access_token: readText(fields.access_token),
  };
}

/** The page opens it, so it must be nothing but a page. */
function readWebAddress(value: unknown): string | null {
  const address = readText(value);
  // The scheme is tested as well as the form, because an address like mailto:someone parses too
  // but opens no page. Null makes `beginConnection` stop before it stores anything.
  return address && /^https?:\/\//i.test(address) && URL.canParse(address) ? address : null;
}
