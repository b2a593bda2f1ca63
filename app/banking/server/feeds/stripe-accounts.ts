// Bank accounts that a company has linked through Stripe, from the first window to the last.

import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { isKnownToCloud } from '../../../frame/server/cloud.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { paymentServices } from '../../../frame/server/payment-services.ts';
import { badRequest, forbidden, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { FeedAvailability, LinkableAccount, StripeAccount } from '../../common/bank-feeds.ts';
import { giveLedgerAccount } from '../staging/ledger-accounts.ts';
import { promiseRevocation, revoke } from './revocations.ts';
import { callAdminFCProxy, refusalOfProxy } from './stripe-proxy.ts';

const statementsServeToo =
  'You can still bring your transactions in here using Import File — upload a CSV, Excel, QBO, QIF, QFX, or OFX download from your bank.';
const onlyUS = 'Automatic bank feeds currently support US bank accounts only.';

/** Into these accounts feeds may record; several into one, too. */
export async function listLinkableAccounts(companyId: number): Promise<{ accounts: LinkableAccount[] }> {
  // The two subqueries count every feed that records into the account, whichever provider it came
  // from. Postgres counts in bigint, and the cast makes the sum a plain integer.
  const { rows } = await database.query<LinkableAccount>(
    `SELECT id, account_name, account_number, account_type, currency_code AS currency,
       ((SELECT count(*) FROM plaid_accounts WHERE linked_account_id = accounts.id)
         + (SELECT count(*) FROM stripe_fc_accounts WHERE linked_account_id = accounts.id))::integer AS feed_count
     FROM accounts
     WHERE company_id = $1 AND is_active AND account_type IN ('Current Assets', 'Bank', 'Cash', 'Credit Card')
     ORDER BY account_number, account_name`,
    [companyId],
  );
  return { accounts: rows };
}

/** A company without a country counts as American. */
export async function isCompanyUS(companyId: number): Promise<boolean> {
  try {
    const { rows } = await database.query<{ country: string | null }>('SELECT country FROM companies WHERE id = $1', [
      companyId,
    ]);
    // A null country becomes '' and passes, and ' usa ' is trimmed and raised to 'USA' and passes
    // too, while 'Canada' does not. A company that is not found has no row and counts as not
    // American.
    return (
      rows.length > 0 && ['', 'US', 'USA', 'UNITED STATES'].includes((rows[0]!.country ?? '').trim().toUpperCase())
    );
  } catch {
    // A failed query answers true, unlike a missing company, so a database error does not by
    // itself report the company as foreign.
    return true;
  }
}

export async function readAvailability(companyId: number): Promise<FeedAvailability> {
  const isUS = await isCompanyUS(companyId);
  const isRegistered = await isKnownToCloud();
  // The proxy never rejects, so an unreachable service arrives here as a result with success
  // false, and the page still gets an answer it can show.
  const config = await callAdminFCProxy('/api/stripe-fc/config', {}, 10_000);
  if (config.success)
    return {
      isRegistered,
      available: isUS,
      hasGateway: true,
      isUS,
      reasonUnavailable: isUS ? null : `${onlyUS} ${statementsServeToo}`,
    };
  // The proxy also gives 503 when the call itself failed, with technical text in the error, so
  // that status gets a plain sentence. Other failures, such as demo mode with 403 or an
  // unregistered installation with 400, keep the proxy's own sentence.
  const isAway = config.status === 503;
  const awaySentence = 'Bank connection service is temporarily unavailable. Please try again in a moment.';
  return {
    isRegistered,
    available: false,
    hasGateway: false,
    isUS,
    reasonUnavailable: isAway ? awaySentence : config.error,
  };
}

/** Begins a link; the page lets the user sign in at the bank with what this answers. */
export async function createSession(companyId: number, companyName: string) {
  // This check comes before any call to the cloud service, so a refused company never opens a
  // session there.
  if (!(await isCompanyUS(companyId)))
    throw forbidden(`${onlyUS} Use Import File to bring in transactions from your bank.`);
  // Not awaited, so the link does not wait for it. It catches its own errors, and so cannot end in
  // an unhandled rejection.
  void releaseInactiveFCSlots(companyId);
  // The configuration comes first because the page needs its publishable key along with the
  // session. If it fails, no session has been created yet.
  const config = await callAdminFCProxy('/api/stripe-fc/config', {}, 10_000);
  if (!config.success) throw refusalOfProxy(config);
  const fields = { company_name: companyName || `Company ${companyId}` };
  const session = await callAdminFCProxy('/api/stripe-fc/create-session', fields);
  // The service's own fields go along as flags, with the proxy's sentence put over their error.
  // Spreading data that is undefined adds nothing.
  if (!session.success) throw refusalOfProxy(session, { ...session.data, error: session.error });
  const { client_secret: clientSecret, session_id: sessionId, customer_id: customerId } = session.data;
  // This row is what completeSession later looks for, so it must be stored before the session is
  // handed out. Postgres runs the DELETE although nothing reads from it, and it clears rows older
  // than seven days for all companies. A session that is already recorded stays as it is.
  await database.query(
    `WITH forgotten AS (DELETE FROM bank_link_sessions WHERE created_at < now() - interval '7 days')
     INSERT INTO bank_link_sessions (company_id, session_id) VALUES ($1, $2) ON CONFLICT DO NOTHING`,
    [companyId, String(sessionId)],
  );
  const { publishable_key: publishableKey } = config.data;
  return { clientSecret, sessionId, customerId, publishableKey, scriptUrl: paymentServices.stripe.scriptUrl() };
}

/** Takes over the accounts that the user has chosen. One that was linked before works again, with its ledger account. */
export async function completeSession(companyId: number, userId: number | null, sessionId: string) {
  // Binds the session to the company that started it: another company's session id finds no row
  // and is refused before the cloud service is asked. The empty select list yields rows without
  // columns, as only their number matters.
  const { rows: own } = await database.query(
    'SELECT FROM bank_link_sessions WHERE company_id = $1 AND session_id = $2',
    [companyId, sessionId],
  );
  if (own.length === 0) throw notFound('This bank link was not started here. Please start it again.');
  const session = await callAdminFCProxy('/api/stripe-fc/complete-session', { session_id: sessionId });
  if (!session.success) throw refusalOfProxy(session);
  // Anything but an array counts as no accounts. The insert below then gets empty arrays, writes
  // nothing and reports savedAccounts as 0.
  const linked = (Array.isArray(session.data.accounts) ? session.data.accounts : []).map(fieldsOf);
  // These names are both the keys in the service's answer and the columns of the table. Their
  // order must follow the insert's column list and the parameters $3 to $10, since account.* is
  // matched by position.
  const columns = [
    'stripe_account_id',
    'stripe_session_id',
    'stripe_customer_id',
    'institution_name',
    'display_name',
    'last_four',
    'category',
    'subcategory',
  ];
  // Each column travels as one array, and unnest turns them back into rows. A conflict changes
  // only status and session, so the ledger account and the refresh position of an earlier link
  // survive. A freshly inserted row has xmax 0 and an updated one does not, which tells new from
  // old. Postgres refuses to update one row twice in a statement, so the account ids in one answer
  // must differ.
  const { rows } = await database.query<{ id: number; alreadyExisted: boolean }>(
    `INSERT INTO stripe_fc_accounts (
       company_id, created_by, stripe_account_id, stripe_session_id, stripe_customer_id, institution_name, display_name,
       last_four, category, subcategory
     )
     SELECT $1, $2, account.*
     FROM unnest($3::text[], $4::text[], $5::text[], $6::text[], $7::text[], $8::text[], $9::text[], $10::text[]) account
     ON CONFLICT (company_id, stripe_account_id)
       DO UPDATE SET status = 'active', stripe_session_id = excluded.stripe_session_id
     RETURNING id, xmax <> 0 AS "alreadyExisted"`,
    [companyId, userId, ...columns.map((name) => linked.map((account) => readText(account[name])))],
  );
  return { success: true, savedAccounts: rows.length, accounts: rows };
}

export async function listStripeAccounts(companyId: number): Promise<{ accounts: StripeAccount[] }> {
  // The left join keeps feeds that have no ledger account yet; their local name and number are
  // null. The id settles the order of feeds created at the same moment, as those saved together
  // are.
  const { rows } = await database.query<StripeAccount>(
    `SELECT feed.id, stripe_account_id, institution_name, display_name, last_four, category, subcategory, linked_account_id,
       current_balance, available_balance, balance_currency, balance_refreshed_at, last_transaction_refresh_at,
       last_synced_at, status, feed.created_at, account_name AS local_account_name, account_number AS local_account_number
     FROM stripe_fc_accounts feed LEFT JOIN accounts ON accounts.id = linked_account_id
     WHERE feed.company_id = $1 ORDER BY feed.created_at DESC, feed.id DESC`,
    [companyId],
  );
  return { accounts: rows };
}

export async function mapStripeAccount(companyId: number, id: number, body: unknown): Promise<{ success: true }> {
  const { localAccountId } = fieldsOf(body);
  if (!localAccountId) throw badRequest('localAccountId is required');
  // Both the feed and the ledger account are looked up within the company before anything is
  // written, which is why the update below can go by id alone.
  const feed = await findStripeAccount(companyId, id);
  const { rows } = await database.query<{ id: number }>('SELECT id FROM accounts WHERE id = $1 AND company_id = $2', [
    readId(localAccountId),
    companyId,
  ]);
  const [account] = rows;
  if (!account) throw notFound('Local account not found');
  // The mapping and the change for the feed's lines share one transaction, so the feed cannot
  // point to one account while that second step has failed.
  await transaction(async (client) => {
    await client.query('UPDATE stripe_fc_accounts SET linked_account_id = $2 WHERE id = $1', [id, account.id]);
    await giveLedgerAccount(client, companyId, feed.stripe_account_id, account.id);
  });
  return { success: true };
}

export async function disconnectStripeAccount(companyId: number, id: number): Promise<{ success: true }> {
  const { stripe_account_id } = await findStripeAccount(companyId, id);
  const link = { provider: 'stripe', remote_id: stripe_account_id } as const;
  const isLast = await transaction(async (client) => {
    await client.query('DELETE FROM stripe_fc_accounts WHERE id = $1', [id]);
    // Deliberately not limited to the company, because the same Stripe account may be linked by
    // several. If companies 1 and 2 both hold it and 1 disconnects, the row of 2 is found and the
    // link itself stays alive.
    const { rows } = await client.query('SELECT FROM stripe_fc_accounts WHERE stripe_account_id = $1 LIMIT 1', [
      stripe_account_id,
    ]);
    if (rows.length > 0) return false;
    // Written with the same client as the deletion, so the promise and the removal of the last row
    // stand or fall together.
    await promiseRevocation(client, link);
    return true;
  });
  // Runs only after the transaction has ended, so a deletion that failed never revokes a link
  // still in use.
  if (isLast) await revoke(link);
  return { success: true };
}

/**
 * The part of a feed's row that refreshing and mapping need. last_refresh_id marks where the next
 * refresh starts and is null until one has been staged; linked_account_id is null while no ledger
 * account is chosen.
 */
export interface StripeFeed {
  id: number;
  stripe_account_id: string;
  institution_name: string | null;
  display_name: string | null;
  linked_account_id: number | null;
  last_refresh_id: string | null;
}

/**
 * Guards access for the callers that go on to write by id alone. A feed of another company gets
 * the same 404 as one that does not exist.
 */
export async function findStripeAccount(companyId: number, id: number): Promise<StripeFeed> {
  const { rows } = await database.query<StripeFeed>(
    `SELECT id, stripe_account_id, institution_name, display_name, linked_account_id, last_refresh_id
     FROM stripe_fc_accounts WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Linked account not found');
  return rows[0];
}

/** Tells the cloud service which links banks have ended, so that they no longer count there. Nobody has to wait for it. */
export async function releaseInactiveFCSlots(companyId: number): Promise<void> {
  try {
    const { rows } = await database.query<{ id: string }>(
      `SELECT stripe_account_id AS id FROM stripe_fc_accounts ended
       WHERE company_id = $1 AND status <> 'active' AND NOT EXISTS (
         SELECT FROM stripe_fc_accounts live -- of the company whose copy this is
         WHERE live.stripe_account_id = ended.stripe_account_id AND live.status = 'active')`,
      [companyId],
    );
    // One attempt each: a late one could end a link that the user has just made anew.
    const release = (id: string) =>
      callAdminFCProxy('/api/stripe-fc/disconnect', { stripe_account_id: id }, 15_000, { retries: 0 });
    // The calls run side by side and their results are dropped. As the proxy never rejects, one
    // failed release does not stop the others, and the catch below serves mainly the query.
    await Promise.all(rows.map(({ id }) => release(id)));
  } catch (error) {
    console.warn('Ended bank links could not be released:', (error as Error).message);
  }
}
