// At the end of a year, the income of each restriction goes into the net assets of its class, with an entry that belongs to the
// restriction. Otherwise releases would take from net assets that were never there.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { INCOME_TYPES_SQL } from '../../../ledger/common/account-types.ts';
import { saveTags } from '../../../ledger/server/dimensions/tags.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { YearClosing } from '../../../ledger/server/year-end/reserved-income.ts';
import { classOfRestriction, type RestrictionType } from '../../common/net-assets.ts';
import { restrictedAccount } from './net-asset-accounts.ts';
import { restrictedEntriesSql } from './restriction-balances.ts';

/**
 * The income of one restriction on one account, as decimal text: credits less debits, so below
 * zero where more went back than came in.
 */
interface RestrictedIncome {
  restriction_id: number;
  name: string;
  restriction_type: RestrictionType;
  account_id: number;
  amount: string;
}

/** Answers how much income has moved, in cents. */
export async function closeRestrictedIncome(client: Transaction, closing: YearClosing): Promise<number> {
  const { companyId, userId, header } = closing;
  // The groups keep the order of the rows, and the loop over the posted entries below relies on
  // that order.
  const income = Map.groupBy(await readIncome(client, closing), (row) => row.restriction_id);
  let total = 0;
  const postings = [];
  for (const rows of income.values()) {
    const { name, restriction_type } = rows[0]!;
    const cents = rows.reduce((sum, row) => sum + toCents(row.amount)!, 0);
    const lines = rows.map((row) => lineOf(row.account_id, toCents(row.amount)!));
    // The account lines undo the income, and this line balances them. Income of 200.00 gives a
    // debit of 200.00 there and a credit of 200.00 here; 50.00 returned to a donor gives the
    // reverse. If the accounts cancel out, as 30.00 and -30.00 do, their own lines already balance
    // and no line is added.
    if (cents !== 0)
      lines.push(lineOf(await restrictedAccount(client, companyId, classOfRestriction(restriction_type)), -cents));
    const own = { ...header, description: `${header.description}: ${name}` };
    postings.push({ companyId, userId, header: own, lines, takesInactiveAccounts: true });
    total += cents;
  }
  const posted = await postEntries(client, postings);
  // Results are matched to restrictions by position, so there must be exactly one posting for each
  // group. A refusal comes back as a value and has to be thrown here to stop the closing.
  for (const [index, id] of [...income.keys()].entries()) {
    const entry = posted[index]!;
    if (entry instanceof Refusal) throw entry;
    // With the tag, the entry counts for the restriction, where its debit to income and its credit
    // to equity cancel out: what is left stays the same.
    await saveTags(client, companyId, 'transaction', entry.id, { donor_restriction_id: id }, 'create', 'program');
  }
  return total;
}

async function readIncome(
  client: Transaction,
  { companyId, coversFrom, yearEnd }: YearClosing,
): Promise<RestrictedIncome[]> {
  // Without a `coversFrom`, everything up to the end of the year is taken. Accounts whose sum is
  // zero drop out, so no line without an amount arises, and a restriction with no such account
  // gets no entry.
  const { rows } = await client.query<RestrictedIncome>(
    `SELECT restriction.id AS restriction_id, name, restriction_type, account_id, sum(credit - debit) AS amount
     FROM (${restrictedEntriesSql}) each
     JOIN donor_restrictions restriction ON restriction.id = restriction_id
     JOIN transaction_entries line ON line.transaction_id = entry_id
     JOIN accounts account ON account.id = account_id AND account_type IN ${INCOME_TYPES_SQL}
     WHERE line.transaction_date >= COALESCE($2::date, '-infinity') AND line.transaction_date <= $3
     GROUP BY restriction.id, account_id HAVING sum(credit - debit) <> 0
     ORDER BY restriction.id, account_id`,
    [companyId, coversFrom, yearEnd],
  );
  return rows;
}

/** Debits above 0, credits below. */
function lineOf(accountId: number, cents: number): EntryLine {
  // Zero would become an empty credit, but neither caller passes it: the query and the check on
  // `cents` rule it out.
  return { account_id: accountId, [cents > 0 ? 'debit' : 'credit']: centsToDecimal(Math.abs(cents)) };
}
