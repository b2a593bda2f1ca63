// What the checks of a month share: one pass over the journal says what every account held at its end, and whether the ledger
// as a whole adds up. It looks for damage, so it trusts no balance that is kept and no answer that is cached.
import { toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';

export interface AccountBalance {
  id: number;
  name: string;
  type: string;
  isActive: boolean;
  isBankAccount: boolean;
  lastReconciled: string | null;
  /** Debits less credits in cents. */
  balance: number;
  /** An entry that was voided leaves an account as if it had none. */
  isUsed: boolean;
}

export interface JournalFacts {
  /** By name, and only those that have lines. */
  accounts: AccountBalance[];
  debits: number;
  credits: number;
  /** Lines on accounts of another company. */
  strangeLines: number;
}

interface AccountRow extends Omit<AccountBalance, 'balance'> {
  debit: string;
  credit: string;
  lines: number;
  isOwn: boolean;
}

export async function readJournalFacts(client: Runner, companyId: number, through: string): Promise<JournalFacts> {
  const { rows } = await client.query<AccountRow>(
    `SELECT account.id, account_name AS name, account_type AS type, is_active IS NOT FALSE AS "isActive",
       is_bank_account IS TRUE AS "isBankAccount", last_reconciled_date AS "lastReconciled",
       account.company_id = $1 AS "isOwn", debit, credit, lines,
       EXISTS (
         SELECT FROM transaction_entries line JOIN transactions entry ON entry.id = line.transaction_id
         WHERE line.account_id = account.id AND line.transaction_date <= $2 AND entry.is_voided IS NOT TRUE
       ) AS "isUsed"
     FROM (
       SELECT account_id, sum(debit) AS debit, sum(credit) AS credit, count(*)::integer AS lines
       FROM transaction_entries WHERE company_id = $1 AND transaction_date <= $2
       GROUP BY account_id
     ) held JOIN accounts account ON account.id = account_id
     ORDER BY account_name, account.id`,
    [companyId, through],
  );
  const sum = (of: (row: AccountRow) => number) => rows.reduce((total, row) => total + of(row), 0);
  return {
    accounts: rows
      .filter((row) => row.isOwn)
      .map(({ debit, credit, lines: _lines, isOwn: _isOwn, ...account }) => {
        return { ...account, balance: toCents(debit)! - toCents(credit)! };
      }),
    debits: sum(({ debit }) => toCents(debit)!),
    credits: sum(({ credit }) => toCents(credit)!),
    strangeLines: sum(({ isOwn, lines }) => (isOwn ? 0 : lines)),
  };
}
