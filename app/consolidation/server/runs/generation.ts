// Writes the eliminations of a run's pairs. Of each pair one entry takes the seller's income against the buyer's expense,
// and one the receivable against the payable, as far as both sides still have it open. Accounts and amounts are those that
// the documents have posted.

import { shareCents, toCents } from '../../../frame/common/money.ts';
import { type Runner, transaction } from '../../../frame/server/database.ts';
import { isIncomeStatementType } from '../../../ledger/common/account-types.ts';
import { isPurchaseTaxSql } from '../../../tax/server/tax-split.ts';
import type { GenerationResult, MatchPair } from '../../common/runs.ts';
import { holdOpenRun, insertEliminations, type NewElimination, type NewLine } from './eliminations.ts';
import { readOpenAmounts } from './open-amounts.ts';
import { type OwnedRun, readPairs } from './runs.ts';

/** Entries made by hand stay, and so do those that would be written again as they are, with their approval. */
export function generateEliminations(runId: number, userId: number): Promise<GenerationResult> {
  return transaction(async (client) => {
    const run = await holdOpenRun(client, runId, userId);
    const plans = await planRun(client, run);
    const entries = plans.flatMap((plan) => plan.entries);
    const stored = await readGenerated(client, run.id);
    const planned = new Set(entries.map(contentOf));
    const outdated = [...stored].flatMap(([content, id]) => (planned.has(content) ? [] : [id]));
    await client.query('DELETE FROM elimination_entries WHERE id = ANY ($1)', [outdated]);
    await insertEliminations(
      client,
      run.id,
      entries.filter((entry) => !stored.has(contentOf(entry))),
    );
    const count = (type: string) => entries.filter((entry) => entry.entry_type === type).length;
    return {
      pairs_processed: plans.length,
      pl_entries_created: count('profit_and_loss'),
      bs_entries_created: count('balance_sheet'),
      skipped_for_missing_data: plans.filter((plan) => plan.isIncomplete).length,
    };
  });
}

/**
 * Whether generated entries would be others by now: a document was changed, or paid within the period. What somebody has
 * deleted isn't missed.
 */
export async function isOutdated(client: Runner, run: OwnedRun): Promise<boolean> {
  const planned = new Set((await planRun(client, run)).flatMap((plan) => plan.entries.map(contentOf)));
  const stored = await readGenerated(client, run.id);
  return stored.keys().some((content) => !planned.has(content));
}

type Content = Pick<NewElimination, 'pair_id' | 'entry_type' | 'lines'>;

/** Entries that say the same are the same one. */
const contentOf = ({ pair_id, entry_type, lines }: Content): string => {
  const written = lines.map(({ company_id, account_id, cents }) => `${company_id} ${account_id} ${cents}`);
  return [pair_id, entry_type, ...written.sort()].join();
};

/** The ids of the generated entries, by what they say. */
async function readGenerated(client: Runner, runId: number): Promise<Map<string, number>> {
  const { rows } = await client.query<Content & { id: number }>(
    `SELECT entry.id, pair_id, entry_type, json_agg(json_build_object(
       'company_id', company_id, 'account_id', account_id, 'cents', ((debit - credit) * 100)::bigint)) AS lines
     FROM elimination_entries entry JOIN elimination_entry_lines line ON line.entry_id = entry.id
     WHERE run_id = $1 AND pair_id IS NOT NULL GROUP BY entry.id`,
    [runId],
  );
  return new Map(rows.map((row) => [contentOf(row), row.id]));
}

async function planRun(client: Runner, run: OwnedRun): Promise<Plan[]> {
  const pairs = (await readPairs(client, run.id)).reverse();
  const posted = await readPostedLines(client, run);
  const open = await readOpenAmounts(client, pairs, run.period_end);
  return pairs.map((pair) =>
    planPair(pair, posted.get(pair.id) ?? [], open.get(pair.a_source_id) ?? 0, run.period_start),
  );
}

/** What a document of a pair has posted to an account, but for the sales tax. */
interface PostedLine extends NewLine {
  side: 'a' | 'b';
  account_type: string;
  /** The account on which the invoice waits for its money, or the bill for its payment. */
  is_open_item: boolean;
}

/**
 * Documents that have another day or party by now are no pair any more, until the next scan finds them one. Credits of the
 * period that are applied to a document take back their part of it.
 */
async function readPostedLines(client: Runner, run: OwnedRun): Promise<Map<number, PostedLine[]>> {
  const { rows } = await client.query<Omit<PostedLine, 'cents'> & { pair_id: number; amount: string }>(
    `WITH sold AS (
       SELECT pair.id AS pair_id, invoices.id, transaction_id
       FROM consolidation_match_pairs pair JOIN invoices ON invoices.id = a_source_id
         AND invoice_date = date_a AND intercompany_partner_company_id = b_company_id
       WHERE run_id = $1
     ), bought AS (
       SELECT pair.id AS pair_id, bills.id, transaction_id
       FROM consolidation_match_pairs pair JOIN bills ON bills.id = b_source_id
         AND bill_date = date_b AND intercompany_partner_company_id = a_company_id
       WHERE run_id = $1
     ), posted AS (
       SELECT pair_id, 'a' AS side, transaction_id, 1 AS share FROM sold
       UNION ALL
       SELECT pair_id, 'a', credit.transaction_id, application.base_currency_amount / credit_amount
       FROM sold JOIN customer_credit_applications application ON invoice_id = sold.id AND NOT is_reversed
       JOIN customer_credits credit ON credit.id = credit_id AND credit_date BETWEEN $2 AND $3
       UNION ALL
       SELECT pair_id, 'b', transaction_id, 1 FROM bought
       UNION ALL
       SELECT pair_id, 'b', entry.id, 1
       FROM bought JOIN vendor_credit_applications application ON bill_id = bought.id
       JOIN transactions entry ON entry.id = application.transaction_id AND transaction_date BETWEEN $2 AND $3
     )
     SELECT pair_id, side, account.company_id, account.id AS account_id, account_type,
       COALESCE(account_type = open_type OR system_account_type = open_tag, FALSE) AS is_open_item,
       round(sum((debit - credit) * share), 2) AS amount
     FROM posted
     JOIN (VALUES ('a', 'Accounts Receivable', 'accounts_receivable'), ('b', 'Accounts Payable', 'accounts_payable'))
       AS open_item (of_side, open_type, open_tag) ON of_side = side
     JOIN transaction_entries line ON line.transaction_id = posted.transaction_id
     JOIN accounts account ON account.id = line.account_id
     WHERE side = 'a' OR line.memo IS NULL OR NOT ${isPurchaseTaxSql}
     GROUP BY pair_id, side, account.id, open_type, open_tag
     ORDER BY pair_id, side, account.id`,
    [run.id, run.period_start, run.period_end],
  );
  const lines = rows.map(({ amount, pair_id, ...line }) => ({ pair_id, line: { ...line, cents: toCents(amount)! } }));
  return new Map(
    [...Map.groupBy(lines, (each) => each.pair_id)].map(([id, each]) => [id, each.map(({ line }) => line)]),
  );
}

interface Plan {
  entries: NewElimination[];
  /** A document has posted nothing, or something that is no income or expense yet, such as goods that are still in stock. */
  isIncomplete: boolean;
}

function planPair(pair: MatchPair, lines: readonly PostedLine[], openCents: number, periodStart: string): Plan {
  const earlier = [pair.date_a, pair.date_b].filter((date) => date < periodStart).length;
  const entries: NewElimination[] = [];
  const name = `${pair.number_a ?? 'Invoice'} of ${pair.a_company_name} to ${pair.b_company_name}`;
  const add = (entry_type: 'profit_and_loss' | 'balance_sheet', what: string, newLines: NewLine[]) =>
    entries.push({ pair_id: pair.id, description: `${name}: ${what}`, entry_type, lines: newLines });
  const of = (side: 'a' | 'b', fits: (line: PostedLine) => boolean) =>
    lines.filter((line) => line.side === side && fits(line));

  const income = of('a', (line) => isIncomeStatementType(line.account_type));
  const expense = of('b', (line) => isIncomeStatementType(line.account_type));
  // What was earned and spent before the period isn't in its income. Of one side alone nothing can be taken.
  const cents = earlier > 0 ? 0 : Math.min(-sumOf(income), sumOf(expense));
  // Credited in full, each side cancels itself.
  const isCredited = earlier === 0 && [income, expense].every((side) => side.length > 0 && sumOf(side) === 0);
  if (cents > 0 || isCredited)
    add('profit_and_loss', 'income and expense', [...takeBack(income, cents), ...takeBack(expense, cents)]);

  const [receivable] = of('a', (line) => line.is_open_item);
  const [payable] = of('b', (line) => line.is_open_item);
  if (receivable && payable && openCents > 0)
    add('balance_sheet', 'receivable and payable', [
      ...takeBack([payable], openCents),
      ...takeBack([receivable], openCents),
    ]);

  const isUnspent = of('b', (line) => !line.is_open_item && !isIncomeStatementType(line.account_type)).length > 0;
  const keepsIncome = earlier < 2 && ((cents <= 0 && !isCredited) || isUnspent);
  return { entries, isIncomplete: keepsIncome || !receivable || !payable };
}

const sumOf = (lines: readonly NewLine[]) => lines.reduce((sum, line) => sum + line.cents, 0);

/** So much of what was posted, from each account by its share, the other way round. The largest takes the odd cents. */
function takeBack(lines: readonly PostedLine[], cents: number): NewLine[] {
  const total = sumOf(lines);
  const sign = Math.sign(total);
  const taken = lines.map(({ company_id, account_id, cents: posted }) => ({
    ...{ company_id, account_id },
    cents: total === 0 ? -posted : -shareCents(posted, cents, Math.abs(total)),
  }));
  const largest = taken.reduce((found, line) => (Math.abs(line.cents) > Math.abs(found.cents) ? line : found));
  largest.cents += -sign * cents - sumOf(taken);
  return taken.filter((line) => line.cents !== 0);
}
