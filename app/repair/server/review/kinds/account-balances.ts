// Accounts whose stored balance isn't the sum of their journal lines.
import { toCents } from '../../../../frame/common/money.ts';
import { DEBIT_INCREASE_TYPES_SQL } from '../../../../ledger/common/account-types.ts';
import { invalidateReportCache, noteBalanceChange } from '../../../../ledger/server/journal/balances.ts';
import { type FoundRow, type RepairKind, usd } from '../kind.ts';

/**
 * `balance` and `expected` count in the account's own direction, so a normal balance is above 0
 * for income as well as for a bank account. Only `lacking` is in debits for both.
 */
interface DriftedAccount extends FoundRow {
  account_number: string | null;
  account_name: string;
  balance: string;
  expected: string;
  /** What the balance lacks, debits above 0. */
  lacking: string;
}

/**
 * Leaves out a missing number together with its space.
 */
const labelOf = ({ account_number, account_name }: DriftedAccount) =>
  [account_number, account_name].filter(Boolean).join(' ');

/**
 * An account that grows by debits, stored at 100 with lines of 130, has `expected` 130, `amount`
 * 30 and `lacking` 30. An income account with the same figures has `lacking` -30, because it needs
 * credits. An account without lines is expected to hold 0. The ids in $2 are accounts here, and
 * narrow both the sum and the outer query.
 */
export const accountBalances: RepairKind<DriftedAccount> = {
  key: 'account_balance_drift',
  title: 'Accounts with a wrong balance',
  what: "Accounts whose stored balance isn't the sum of their journal entries.",
  why: 'Earlier versions and imports changed entries without moving the balance.',
  prefix: 'acct',
  itemType: 'account',
  order: 'amount DESC, id',
  comparesAll: true,
  // With both amounts in its key, an account that drifts again is found again.
  find: `
    SELECT account.id, NULL AS date, abs(expected - balance) AS amount, NULL AS party, account_number, account_name, balance,
      expected, concat(balance, '/', expected) AS mark,
      CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN expected - balance ELSE balance - expected END AS lacking
    FROM accounts account
    LEFT JOIN (
      SELECT account_id, sum(debit - credit) AS debits FROM transaction_entries
      WHERE company_id = $1 AND ($2::integer[] IS NULL OR account_id = ANY ($2)) GROUP BY account_id
    ) summed ON account_id = account.id
    CROSS JOIN LATERAL (SELECT
      (CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN 1 ELSE -1 END * COALESCE(debits, 0))::numeric(17,2) AS expected
    ) lines
    WHERE company_id = $1 AND balance <> expected AND ($2::integer[] IS NULL OR account.id = ANY ($2))`,
  told: {
    history: 'Stored balance recalculated from the journal (no journal entry)',
    undo: 'The difference is put back into the stored balance, and the item appears in the scan again.',
  },
  describe: (account) => ({
    document: { type: 'account', id: account.id, label: labelOf(account) },
    problem: `Stored balance ${usd(account.balance)}; its journal entries total ${usd(account.expected)} (off by ${usd(account.amount)}).`,
  }),
  // Nothing is posted, hence no date and no lines; `changes` shows the old and the new balance
  // instead.
  async plan(client, scope, account) {
    return {
      action: 'metadata',
      date: null,
      adjusted: false,
      note: "Only the account's stored balance changes, to the sum of its journal entries. No journal entry is posted.",
      description: `Recalculate the stored balance of ${labelOf(account)}: ${usd(account.expected)}`,
      lines: [],
      changes: [{ field: 'Stored balance', from: usd(account.balance), to: usd(account.expected) }],
      async carryOut() {
        // As a difference it is right whatever else is posted meanwhile.
        const moved = { accountId: account.id, cents: toCents(account.lacking)! };
        // Takes debits above 0, which is why `lacking` is passed and not `expected` less
        // `balance`: for the income account above that is -3000 cents. The same figure goes into
        // the snapshot, so that undoing can put the difference back.
        noteBalanceChange(client, moved.accountId, moved.cents);
        await invalidateReportCache(scope.companyId, client);
        return { reopenedYears: [], snapshot: { rows: [], moved } };
      },
    };
  },
};
