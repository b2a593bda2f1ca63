// Checks of single entries: round amounts, days on which nobody works, and what was posted straight to control accounts.
import { addDays } from '../../../../frame/common/dates.ts';
import { toCents } from '../../../../frame/common/money.ts';
import { holidaysFor, weekday } from '../../../common/risk/holidays.ts';
import type { RiskFlag } from '../../../common/risk/risk.ts';
import {
  type Check,
  controlFloor,
  isJournalSql,
  isJournalType,
  isLookedAtSql,
  isManualSql,
  mainAccountSql,
  typeLabel,
  written,
} from './check.ts';

/**
 * Amounts arrive as text and are converted where they are compared or shown. Dates are
 * 'YYYY-MM-DD' text, which sorts like the dates themselves, so plain comparison of strings is
 * enough.
 */
interface Entry {
  id: number;
  transaction_type: string | null;
  transaction_date: string;
  amount: string;
}

/**
 * The account comes from the largest line of the entry and stands for what the entry was about
 * when repeats are sought.
 */
interface RoundEntry extends Entry {
  account_id: number;
}

/** What customers get and pay is round for no reason of ours, and payments repeat their bill. */
const otherwiseRound = `('Invoice', 'Sales Receipt', 'Credit Memo', 'Payment', 'Customer Payment', 'Customer Refund',
  'Deposit', 'Transfer', 'Intercompany Transfer', 'Bill Payment', 'Loan Payment', 'Payroll')`;

/** An estimate, or a correction that nobody has worked out. What has recurred twice within a year is neither. */
export const roundNumbers: Check = async ({ client, companyId, window, materiality }) => {
  // Reads 365 days more than the window, so that an entry on the window's first day can still be
  // compared with a full year before it. The lower limit on the amount loses no repeats, since a
  // repeat has the same amount and passes the same test.
  const { rows } = await client.query<RoundEntry>(
    `SELECT id, transaction_type, transaction_date, total_amount AS amount, ${mainAccountSql} AS account_id
     FROM transactions entry
     WHERE company_id = $1 AND transaction_date BETWEEN $2 AND $3 AND total_amount >= $4 AND total_amount % 1000 = 0
       AND ${isLookedAtSql} AND COALESCE(transaction_type, '') NOT IN ${otherwiseRound} AND public_amount IS NULL
     ORDER BY total_amount DESC, id`,
    [companyId, addDays(window.from, -365), window.to, materiality],
  );
  // Account and amount together make the key: 5,000 on rent and 5,000 on repairs are separate
  // series.
  const alike = Map.groupBy(rows, ({ account_id, amount }) => `${account_id} ${amount}`);
  // Needs two entries with the same account and amount in the 365 days before, the entry's own day
  // not counted. With 5,000 on January 1, February 1 and March 1, the one in March has two before
  // it and is routine; the one in February has one and is still flagged. Entries of the same day
  // don't vouch for each other.
  const isRoutine = ({ account_id, amount, transaction_date: date }: RoundEntry) => {
    const yearAgo = addDays(date, -365);
    const earlier = alike
      .get(`${account_id} ${amount}`)!
      .filter((other) => yearAgo <= other.transaction_date && other.transaction_date < date);
    return earlier.length >= 2;
  };
  // The rows from before the window have served as history by now and must not become flags
  // themselves.
  return rows
    .filter((entry) => entry.transaction_date >= window.from && !isRoutine(entry))
    .map((entry): RiskFlag => {
      const { id, transaction_type, transaction_date: date, amount, account_id } = entry;
      const type = typeLabel(transaction_type).toLowerCase();
      // At a materiality of 2,000, a round 10,000 is medium and a round 9,000 low.
      return {
        key: `round:${id}`,
        check: 'round_number',
        severity: Number(amount) >= 5 * materiality ? 'medium' : 'low',
        title: `Round-number ${type} of ${written(amount)}`,
        explanation: `A ${type} for exactly ${written(amount)} on ${date}. Round amounts at or above ${written(materiality)} that do not recur are a classic sign of an estimate or a manual adjustment; confirm it is supported by an invoice or agreement.`,
        ...{ amount: Number(amount), date, transaction_id: id, transaction_type, account_id },
      };
    });
};

/**
 * Weekdays are missing here on purpose: looking them up gives undefined, which ends the check for
 * that entry.
 */
const weekendPhrases: Record<number, string> = { 0: 'a Sunday', 6: 'a Saturday' };

/**
 * Flags manual entries dated on a weekend or a holiday. The query narrows them down by amount and
 * origin; the calendar is applied afterwards in code, because the holidays are worked out there
 * and not in the database.
 */
export const weekendPostings: Check = async ({ client, companyId, window, materiality }) => {
  const { rows } = await client.query<Entry>(
    `SELECT id, transaction_type, transaction_date, total_amount AS amount FROM transactions entry
     WHERE company_id = $1 AND transaction_date BETWEEN $2 AND $3 AND total_amount >= $4
       AND ${isLookedAtSql} AND ${isManualSql}
     ORDER BY total_amount DESC, id`,
    [companyId, window.from, window.to, materiality],
  );
  // An entry gives one flag or none, and the empty array drops those of ordinary days.
  return rows.flatMap((entry): RiskFlag[] => {
    const { id, transaction_type, transaction_date: date, amount } = entry;
    // Holidays are looked up by the year in the entry's own date, as a window can span two years.
    const holiday = holidaysFor(Number(date.slice(0, 4))).get(date);
    // The holiday goes first, so one that falls on a Saturday is named as the holiday and not as
    // 'a Saturday'.
    const day = holiday ?? weekendPhrases[weekday(date)];
    if (!day) return [];
    // An entry without a type is labelled a journal entry and also counts as one, so it gets the
    // medium severity.
    const [label, isJournal] = [typeLabel(transaction_type), isJournalType(transaction_type)];
    return [
      {
        key: `offday:${id}`,
        check: 'weekend_holiday',
        severity: isJournal ? 'medium' : 'low',
        title: `${label} dated on ${day}`,
        explanation: `A ${label.toLowerCase()} of ${written(amount)} is dated ${date}, ${day}${
          holiday ? ' (a U.S. federal holiday)' : ''
        }. Material manual postings on non-working days are worth confirming${
          isJournal ? ', especially journal entries' : ''
        }.`,
        ...{ amount: Number(amount), date, transaction_id: id, transaction_type },
      },
    ];
  });
};

/**
 * One row for an entry and one account it touches, with the debits and credits of all its lines
 * there added up.
 */
interface ControlPosting extends Entry {
  reference_number: string | null;
  account_id: number;
  account: string;
  account_type: string;
  debits: string;
  credits: string;
}

/**
 * Cut after sorting by amount, so the largest postings are the ones kept.
 */
const mostPostings = 100;

/**
 * Flags journal entries that move receivables, payables or bank accounts directly. It starts at
 * the lower control floor: with a materiality of 5,000 that is 1,000, with 1,000 it is 500.
 */
export const journalsToControlAccounts: Check = async ({ client, companyId, window, materiality }) => {
  // The floor is applied twice: to the total of the entry, and after grouping to what it moves on
  // the one account. A large entry with a small line on a bank account is therefore left out. An
  // entry that touches both receivables and a bank account can give two rows, which is why the
  // flag's key holds the account too.
  const { rows } = await client.query<ControlPosting>(
    `SELECT entry.id, transaction_type, entry.transaction_date, reference_number, account.id AS account_id,
       concat_ws(' · ', account_number, account_name) AS account, account_type, sum(debit) AS debits,
       sum(credit) AS credits, GREATEST(sum(debit), sum(credit)) AS amount
     FROM transactions entry
     JOIN transaction_entries line ON line.transaction_id = entry.id
     JOIN accounts account ON account.id = account_id
     WHERE entry.company_id = $1 AND entry.transaction_date BETWEEN $2 AND $3 AND total_amount >= $4
       AND account_type IN ('Accounts Receivable', 'Accounts Payable', 'Bank')
       AND ${isLookedAtSql} AND ${isManualSql} AND ${isJournalSql}
     GROUP BY entry.id, account.id HAVING GREATEST(sum(debit), sum(credit)) >= $4
     ORDER BY amount DESC, entry.id, account.id LIMIT ${mostPostings}`,
    [companyId, window.from, window.to, controlFloor(materiality)],
  );
  return rows.map((posting): RiskFlag => {
    const { id, transaction_type, reference_number: number, transaction_date: date, account, account_id } = posting;
    const { account_type: accountType, amount } = posting;
    // Names the larger side, the one `amount` was taken from. The sides aren't netted: debits of
    // 300 and credits of 1,200 read as 'credits' by 1,200.00. Equal sides read as debits.
    const side = toCents(posting.debits)! >= toCents(posting.credits)! ? 'debits' : 'credits';
    // Leaves out a missing reference number, so that no 'null' or loose space gets into the
    // sentence.
    const what = [typeLabel(transaction_type), number].filter(Boolean).join(' ');
    // Bank accounts stay at medium whatever the amount. For the other two, what lies between the
    // control floor and materiality is medium as well.
    const isHigh = accountType !== 'Bank' && Number(amount) >= materiality;
    return {
      key: `je_control:${id}:${account_id}`,
      check: 'journal_to_control',
      severity: isHigh ? 'high' : 'medium',
      title: `Journal entry posted directly to ${account}`,
      explanation: `${what} on ${date} ${side} ${account} by ${written(amount)}. ${controlReason(accountType)}`,
      ...{ amount: Number(amount), date, transaction_id: id, transaction_type, account_id },
    };
  });
};

/**
 * The query lets through just three account types, so whatever is neither bank nor receivables is
 * payables here. A fourth type in the query needs its own words in this function.
 */
function controlReason(accountType: string): string {
  if (accountType === 'Bank')
    return 'Cash normally moves through checks, deposits and transfers that the bank reconciliation can match; a journal entry to cash is a common way for errors and misappropriation to hide.';
  const usual = accountType === 'Accounts Receivable' ? 'customer invoice or payment' : 'vendor bill or payment';
  return `A journal entry to ${accountType.toLowerCase()} changes the balance without a ${usual}, so the aging report and the ledger no longer agree.`;
}
