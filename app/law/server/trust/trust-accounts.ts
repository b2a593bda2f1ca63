// Which bank accounts hold clients' money. Each is paired with a liability account: what lies in the bank is owed to clients.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { findOrCreateAccount, holdNewAccounts } from '../../../ledger/server/accounts/posting-accounts.ts';
import { reactivateAccount } from '../../../ledger/server/journal/balances.ts';
import type { TrustAccount } from '../../common/trust.ts';

/**
 * The inner query makes one balance per client, and the outer one adds and counts them, so
 * client_count includes clients whose balance has come down to zero. An account without entries
 * gets 0 for both. One whose is_active is null counts as active.
 */
export async function listTrustAccounts(companyId: number): Promise<TrustAccount[]> {
  const { rows } = await query<TrustAccount>(
    `SELECT account.id, account.account_name, account.account_number, account.balance AS book_balance,
       account.trust_regulatory_state, account.trust_bank_account_number, account.trust_liability_account_id,
       liability.account_name AS liability_account_name,
       COALESCE(held.balance, 0) AS subledger_sum, COALESCE(held.clients, 0) AS client_count
     FROM accounts account
       LEFT JOIN accounts liability ON liability.id = account.trust_liability_account_id
       LEFT JOIN LATERAL (
         SELECT sum(balance) AS balance, count(*)::integer AS clients
         FROM (
           SELECT sum(signed_amount) AS balance FROM trust_ledger_entries
           WHERE trust_account_id = account.id GROUP BY customer_id
         ) client
       ) held ON TRUE
     WHERE account.company_id = $1 AND account.is_trust_account AND account.is_active IS NOT FALSE
     ORDER BY account.account_name`,
    [companyId],
  );
  return rows;
}

/**
 * What is read of an account while its row is locked, for both flagging and unflagging.
 */
interface FlaggedAccount {
  account_name: string;
  is_bank_account: boolean;
  is_trust_account: boolean;
}

/** Marks a bank account as one with clients' money. Asked again, it takes the new state and number. */
export function flagTrustAccount(
  { companyId, actor }: Author,
  body: unknown,
): Promise<{ account_id: number; trust_liability_account_id: number }> {
  const fields = fieldsOf(body);
  const accountId = readId(fields.account_id);
  if (accountId === null) throw badRequest('account_id is required');
  return transaction(async (client) => {
    // Taken at the start, before the row lock, because ensureTrustLiabilityAccount may add an
    // account later in this transaction.
    await holdNewAccounts(client, companyId);
    // From here the row stays locked until the transaction ends, so the balance that becomes the
    // opening balance cannot move in between.
    const account = await holdBankAccount(client, companyId, accountId);
    if (!account) throw notFound('Account not found');
    if (!account.is_bank_account)
      throw badRequest('Only bank accounts can be flagged as trust accounts. Create the IOLTA bank account first.');
    const state = readText(fields.trust_regulatory_state);
    // Expressions in SET see the row as it was, so the CASE still reads the old flag. First
    // flagged at a balance of 500, the account keeps 500 as its opening balance; flagged again at
    // 800, it still has 500. State and number are replaced here, whereas changeTrustAccount keeps
    // those it is not given.
    await client.query(
      `UPDATE accounts SET trust_regulatory_state = $2, trust_bank_account_number = $3, updated_at = now(),
         trust_opening_balance = CASE WHEN is_trust_account THEN trust_opening_balance ELSE balance END,
         is_trust_account = TRUE
       WHERE id = $1`,
      [accountId, stateCode(state), readText(fields.trust_bank_account_number)],
    );
    // Runs in the same transaction, so no account is left flagged without its liability account if
    // this fails.
    const liabilityId = await ensureTrustLiabilityAccount(client, companyId, accountId);
    const summary = `Flagged "${account.account_name}" as trust account (${state ?? 'no state'}), liability #${liabilityId}`;
    auditChange(client, companyId, actor, 'trust_account', accountId, 'create', summary);
    return { account_id: accountId, trust_liability_account_id: liabilityId };
  });
}

/** Changes what is known of a trust account, or makes it an ordinary one again while no client has money there. */
export function changeTrustAccount(author: Author, accountId: number, body: unknown): Promise<{ success: true }> {
  // Only an explicit false unflags, and the other fields are then ignored. Any other value, or
  // none, changes the details.
  const fields = fieldsOf(body);
  return transaction(async (client) => {
    if (fields.is_trust_account === false) await unflag(client, author, accountId);
    else
      await client.query(
        `UPDATE accounts SET trust_regulatory_state = COALESCE($3, trust_regulatory_state),
           trust_bank_account_number = COALESCE($4, trust_bank_account_number), updated_at = now()
         WHERE id = $1 AND company_id = $2 AND is_trust_account`,
        [
          accountId,
          author.companyId,
          stateCode(readText(fields.trust_regulatory_state)),
          readText(fields.trust_bank_account_number),
        ],
      );
    return { success: true };
  });
}

async function unflag(client: Transaction, { companyId, actor }: Author, accountId: number): Promise<void> {
  // The lock comes before the search for entries. The other way round, a client's money could be
  // posted after the search and before the flag is gone.
  const account = await holdBankAccount(client, companyId, accountId);
  // An account that is unknown or already ordinary needs no change, and none is written to the
  // audit.
  if (!account?.is_trust_account) return;
  // One entry that is not voided is enough to refuse, so the search stops at the first. No columns
  // are selected because only the row count is used.
  const { rowCount } = await client.query(
    'SELECT FROM trust_ledger_entries WHERE trust_account_id = $1 AND NOT voided LIMIT 1',
    [accountId],
  );
  if (rowCount > 0)
    throw new Refusal(
      422,
      'Cannot unflag a trust account with subledger activity. Refund or transfer all client balances first.',
    );
  // The link to the liability account stays in the row, so flagging the account again finds the
  // same one. The opening balance, however, is then taken anew.
  await client.query('UPDATE accounts SET is_trust_account = FALSE, updated_at = now() WHERE id = $1', [accountId]);
  const summary = 'Unflagged trust account (empty subledger)';
  auditChange(client, companyId, actor, 'trust_account', accountId, 'delete', summary);
}

/** Waits for postings that are under way, and keeps new ones waiting: each names the account in a line of its entry. */
async function holdBankAccount(
  client: Transaction,
  companyId: number,
  accountId: number,
): Promise<FlaggedAccount | undefined> {
  // The lock has to be FOR UPDATE: the weaker row locks do not conflict with FOR KEY SHARE, which
  // requireTrustAccount takes for a reconciliation. It holds until the caller's transaction ends.
  const { rows } = await client.query<FlaggedAccount>(
    `SELECT account_name, is_bank_account, is_trust_account FROM accounts
     WHERE id = $1 AND company_id = $2 FOR UPDATE`,
    [accountId, companyId],
  );
  return rows[0];
}

/**
 * Cuts to two characters and capitalises, so "ny" becomes "NY". Null gives undefined.
 */
const stateCode = (state: string | null) => state?.slice(0, 2).toUpperCase();

/**
 * Answers the liability account of a trust account, which is found or created when it has none. It keeps it, whatever it is
 * called later, and shares it with no other: otherwise nobody could tell what is owed to whose clients.
 */
export async function ensureTrustLiabilityAccount(
  client: Transaction,
  companyId: number,
  trustAccountId: number,
): Promise<number> {
  // The LEFT JOIN still answers with the trust account when it has no liability account, so no row
  // at all means that the trust account itself was not found.
  const { rows } = await client.query<{ account_name: string; liability_id: number | null; is_active: boolean | null }>(
    `SELECT account.account_name, liability.id AS liability_id, liability.is_active
     FROM accounts account LEFT JOIN accounts liability ON liability.id = account.trust_liability_account_id
     WHERE account.id = $1 AND account.company_id = $2`,
    [trustAccountId, companyId],
  );
  const [account] = rows;
  // A plain error and not a refusal: callers are expected to have checked the account, as
  // flagTrustAccount does.
  if (!account) throw new Error('Trust bank account not found');
  if (account.liability_id !== null) {
    // A liability account that was made inactive is put to use again rather than replaced by a
    // second one.
    if (account.is_active === false) reactivateAccount(client, companyId, account.liability_id);
    return account.liability_id;
  }
  // The free name must be settled first, since findOrCreateAccount could otherwise find the
  // account that already serves another trust account of the same name.
  const name = await freeLiabilityName(client, companyId, `Funds Held in Trust - ${account.account_name}`);
  const needed = { name, type: 'Other Current Liability', number: 2150, keepsNumber: true } as const;
  const liabilityId = await findOrCreateAccount(client, companyId, needed);
  // Storing the pair makes the next call return early above, even if either account has been
  // renamed by then.
  await client.query('UPDATE accounts SET trust_liability_account_id = $2 WHERE id = $1', [
    trustAccountId,
    liabilityId,
  ]);
  return liabilityId;
}

/** The name, with a number where an account of that name serves another trust account already. */
async function freeLiabilityName(client: Transaction, companyId: number, name: string): Promise<string> {
  // Place 1 is the bare name and later places add their number: with two bank accounts called
  // IOLTA, the second gets "Funds Held in Trust - IOLTA 2". Only names of accounts already paired
  // are passed over, regardless of case, so an unpaired account of that name may still be taken
  // into use.
  const { rows } = await client.query<{ name: string }>(
    `SELECT name FROM generate_series(1, 1000) AS place,
       LATERAL (SELECT CASE WHEN place = 1 THEN $2 ELSE $2 || ' ' || place END AS name) named
     WHERE NOT EXISTS (
       SELECT FROM accounts liability JOIN accounts trust ON trust.trust_liability_account_id = liability.id
       WHERE liability.company_id = $1 AND lower(liability.account_name) = lower(name)
     )
     ORDER BY place LIMIT 1`,
    [companyId, name],
  );
  // There is a row as long as fewer than a thousand variants of the name are taken.
  return rows[0]!.name;
}
