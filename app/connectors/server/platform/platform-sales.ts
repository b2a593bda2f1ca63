// Sales through the platform reach the books with their commissions, each once. What the platform owes lies on the account of payouts,
// to which the bank's line of a payout is accepted: so that ends at zero.
import { type OpenDay, readOpenDays } from '../../../automation/server/due.ts';
import { localDateStr, todayLocal } from '../../../frame/common/local-dates.ts';
import { shareCents, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import { authorOfCompany } from '../../../receivables/server/company-author.ts';
import type { ConnectorLine } from '../runtime/connector.ts';
import { toJournal } from '../runtime/journal-lines.ts';
import { findOwnNames } from '../runtime/own-money.ts';
import {
  findPayments,
  keepPayments,
  type ListedPayment,
  newPayments,
  nextRefund,
  takeConnectorTurn,
} from '../runtime/payment-list.ts';

/**
 * Where the parts of a sale go, by account id, and the currency of the books. readAccounts hands
 * this out only when no value is missing.
 */
interface Accounts {
  sales: number;
  commission: number;
  payouts: number;
  fees: number;
  currency: string;
}

/**
 * A copied sale as postBatch reads it. The amounts are decimal text and go through toCents before
 * any sum.
 */
interface Commission {
  id: number;
  platform_record: string;
  commission_amount: string | null;
  sale_amount: string | null;
  fee_amount: string | null;
  currency: string | null;
  sold_on: string | null;
  payment_reference: string | null;
}

/**
 * The most sales in one transaction, which bounds how long its locks are held.
 */
const atOnce = 200;

export interface PostedSales {
  posted: number;
  /** Why some could not be posted, each sentence once. */
  problems: string[];
}

/** Posts what waits, and takes back what was cancelled. While an account is missing nothing happens; the next sync catches up. */
export async function postPlatformSales(companyId: number): Promise<PostedSales> {
  const accounts = await readAccounts(companyId);
  const done: PostedSales = { posted: 0, problems: [] };
  if (!accounts) return done;
  const author = await authorOfCompany(companyId);
  let lastId = 0;
  // Each batch is a transaction of its own, so what was posted stays when a later batch fails.
  // Sales with a problem keep posted_at empty and would be found again at once; moving on past the
  // last id is what ends the loop.
  while (true) {
    const batch = await journalTransaction((client) => postBatch(client, author, accounts, lastId));
    done.posted += batch.posted;
    done.problems.push(...batch.problems);
    if (batch.lastId === null) break;
    lastId = batch.lastId;
  }
  // After the posting, so that it sees every entry made so far. Cancelled sales that never had an
  // entry are not picked up.
  done.posted += await journalTransaction((client) => reverseCancelled(client, author));
  // Two hundred sales in the same foreign currency give the same sentence two hundred times; the
  // Set leaves one.
  done.problems = [...new Set(done.problems)];
  return done;
}

async function readAccounts(companyId: number): Promise<Accounts | null> {
  // IS NOT FALSE lets an undecided null count as on. Books without a base currency are taken to be
  // in USD.
  const { rows } = await database.query<{ [Name in keyof Accounts]: Accounts[Name] | null }>(
    `SELECT sales_income_account_id AS sales, commission_expense_account_id AS commission, payout_liability_account_id AS payouts,
       stripe_fees_account_id AS fees, COALESCE(upper(base_currency), 'USD') AS currency
     FROM platform_config JOIN companies ON companies.id = company_id
     WHERE company_id = $1 AND auto_create_journal_entries IS NOT FALSE`,
    [companyId],
  );
  return rows[0] && Object.values(rows[0]).every((value) => value !== null) ? (rows[0] as Accounts) : null;
}

/**
 * `lastId` is the last id that was looked at, posted or not, and null when nothing was left.
 */
interface Batch extends PostedSales {
  lastId: number | null;
}

async function postBatch(client: Transaction, author: Author, accounts: Accounts, afterId: number): Promise<Batch> {
  const { companyId } = author;
  // Comes first, as in reverseCancelled, because what is read of the payments below is changed and
  // written back at the end.
  await takeConnectorTurn(client, companyId);
  const { rows } = await client.query<Commission>(
    `SELECT id, platform_record, commission_amount, sale_amount, fee_amount, currency, sold_on, payment_reference
     FROM platform_commissions
     WHERE company_id = $1 AND posted_at IS NULL AND status IN ('pending', 'paid') AND id > $2 ORDER BY id LIMIT $3
     FOR NO KEY UPDATE`,
    [companyId, afterId, atOnce],
  );
  if (rows.length === 0) return { posted: 0, problems: [], lastId: null };
  const openDay = await readOpenDays(client, companyId);
  const references = rows.flatMap((row) => row.payment_reference ?? []);
  const own = await findOwnNames(client, companyId, references);
  const listed = await listPayments(client, companyId, references);
  // Every row of the batch ends up here once, or its update below would miss it. Neither an entry
  // nor a problem means settled: there is nothing to post, and it isn't tried again.
  const outcomes = new Map<number, { transactionId: number | null; problem: string | null }>();
  // Sorts the rows: a text from readSale is a problem, sales that need no entry are settled, and
  // only the rest go on to postEntries.
  const sales = rows.flatMap((row) => {
    const payment = listed.get(row.payment_reference ?? '');
    const sale = readSale(row, accounts, payment);
    if (typeof sale === 'string') outcomes.set(row.id, { transactionId: null, problem: sale });
    // The company's own gateway has recorded it, or the payout of another service all there is to say.
    else if (own.has(row.payment_reference ?? '') || sale.lines.length === 0)
      outcomes.set(row.id, { transactionId: null, problem: null });
    else return [{ row, payment, ...sale }];
    return [];
  });
  // The results come in the order of `sales`; the loop below pairs them by place, so nothing may
  // be filtered out in between.
  const results = await postEntries(
    client,
    sales.map(({ row, lines }) => postingOf(author, openDay(row.sold_on ?? todayLocal()), row, 'Sale', lines)),
  );
  for (const [place, { row, payment, saleCents, keptCents }] of sales.entries()) {
    const result = results[place]!;
    const isRefused = result instanceof Refusal;
    outcomes.set(
      row.id,
      isRefused ? { transactionId: null, problem: result.message } : { transactionId: result.id, problem: null },
    );
    // After a refusal there is no entry to note on the payment. One that is paid out stays as it
    // is, since its money is no longer on the account of payouts.
    if (isRefused || !payment || payment.is_paid_out) continue;
    // The first entry for a payment becomes its sale. If it already has one, its transaction and
    // amount stay, and only the account and the booked fee move on.
    const sold = payment.is_sold
      ? {}
      : { is_sold: true, is_itemized: true, transaction_id: result.id, cents: saleCents };
    // Commission and fee are taken off what is owed. For a sale of 100.00 with 20.00 and 3.00 this
    // adds 2300, and the 7700 on the account of payouts make up the rest of the 10000.
    const bookedFeeCents = payment.bookedFeeCents + keptCents;
    Object.assign(payment, { ...sold, account_id: accounts.payouts, bookedFeeCents });
  }
  await keepPayments(client, companyId, listed);
  // Only rows without a problem get posted_at; the others stay open for the next sync, with the
  // reason beside them. unnest pairs the three arrays by position, which holds because a Map gives
  // keys and values in the same order.
  await client.query(
    `UPDATE platform_commissions SET problem = given.problem, transaction_id = given.entry,
       posted_at = CASE WHEN given.problem IS NULL THEN now() END
     FROM unnest($1::integer[], $2::integer[], $3::text[]) AS given (id, entry, problem) WHERE platform_commissions.id = given.id`,
    [
      [...outcomes.keys()],
      [...outcomes.values()].map((outcome) => outcome.transactionId),
      [...outcomes.values()].map((outcome) => outcome.problem),
    ],
  );
  const problems = [...outcomes.values()].flatMap((outcome) => outcome.problem ?? []);
  // Settled sales without an entry are not counted.
  const posted = [...outcomes.values()].filter((outcome) => outcome.transactionId !== null).length;
  return { posted, problems, lastId: rows.at(-1)!.id };
}

/** The payments behind the sales, so that whoever else reports one finds it recorded. */
async function listPayments(
  client: Transaction,
  companyId: number,
  references: readonly string[],
): Promise<Map<string, ListedPayment>> {
  const listed = await findPayments(client, companyId, references);
  // Several sales may name the same payment, so each unknown reference counts once. They then
  // share one object, and what the loop in postBatch notes for one sale is there for the next.
  const unknown = [...new Set(references)].filter((reference) => !listed.has(reference));
  const fresh = await newPayments(client, null, unknown.length);
  for (const [place, reference] of unknown.entries()) listed.set(reference, fresh[place]!);
  return listed;
}

/** The lines of a sale, or why there are none. */
function readSale(
  { platform_record, sale_amount, commission_amount, fee_amount, currency }: Commission,
  accounts: Accounts,
  payment: ListedPayment | undefined,
): { lines: ConnectorLine[]; saleCents: number; keptCents: number } | string {
  // A sale without a currency is taken to be in that of the books.
  if (currency && currency.toUpperCase() !== accounts.currency)
    return `Sales in ${currency.toUpperCase()} can't be recorded by themselves: these books are in ${accounts.currency}.`;
  const saleCents = toCents(sale_amount);
  // Missing, zero and negative amounts all end here. A missing commission or fee, on the other
  // hand, counts as 0.
  if (!saleCents || saleCents < 0) return `The platform says no amount for sale ${platform_record}.`;
  const [commission, fee] = [toCents(commission_amount) ?? 0, toCents(fee_amount) ?? 0];
  // Another service may have brought the sale already: then its money is taken from where that has put it.
  const isBrought = payment?.is_sold && payment.connection_id !== null;
  const from = (isBrought && payment.account_id) || accounts.sales;
  // After its payout the money is at the bank, and what the service kept is booked: the rest of that is still owed.
  const bookedFee = isBrought && payment.is_paid_out ? feeOfShare(payment, saleCents, fee) : null;
  // Positive is debit, negative credit, and the sum is zero. A sale of 100.00 with commission
  // 20.00 and fee 3.00 gives payouts 7700, commission 2000, fees 300 and sales -10000. If another
  // service has paid it out and booked 2.50 of fees, it gives payouts 250 - 2000 - 300 = -2050,
  // commission 2000, fees 50, and no fourth line.
  const lines = [
    { account_id: accounts.payouts, cents: (bookedFee ?? saleCents) - commission - fee },
    { account_id: accounts.commission, cents: commission, memo: 'Commission' },
    { account_id: accounts.fees, cents: fee - (bookedFee ?? 0), memo: 'Stripe fees' },
    ...(bookedFee === null ? [{ account_id: from, cents: -saleCents }] : []),
  ];
  // Lines of zero are dropped, and all of them may be: paid out, without commission and with the
  // fee already booked, nothing is left, and postBatch settles the sale without an entry.
  return { lines: lines.filter((line) => line.cents !== 0), saleCents, keptCents: commission + fee };
}

/** One payment may be for several sales. */
const feeOfShare = ({ cents, unbookedFeeCents }: ListedPayment, saleCents: number, usual: number): number =>
  unbookedFeeCents === null || cents <= 0 ? usual : shareCents(unbookedFeeCents, saleCents, cents);

function postingOf(
  { companyId, userId }: Author,
  { date, note }: OpenDay,
  { platform_record }: Pick<Commission, 'platform_record'>,
  type: 'Sale' | 'Refund',
  lines: readonly ConnectorLine[],
) {
  const what = type === 'Sale' ? 'Velmora Platform sale' : 'Cancelled Velmora Platform sale';
  return {
    companyId,
    userId,
    header: {
      transaction_date: date,
      description: [`${what} ${platform_record}`, note].filter(Boolean).join('. '),
      reference_number: platform_record.slice(0, 100),
      transaction_type: type,
    },
    lines: lines.map(toJournal),
  };
}

/**
 * `lines` are those of the entry as it was posted, so a later change of the chosen accounts
 * doesn't matter. The amounts travel through JSON as text, which keeps them exact.
 */
interface Cancelled {
  id: number;
  platform_record: string;
  payment_reference: string | null;
  cancelled_at: Date | null;
  lines: { account_id: number; debit: string; credit: string }[];
}

/** On the day on which it was cancelled: that of the sale may be closed. What people have voided is left alone. */
async function reverseCancelled(client: Transaction, author: Author): Promise<number> {
  const { companyId } = author;
  await takeConnectorTurn(client, companyId);
  // The inner join leaves out sales without an entry, and reversed_at those already taken back.
  // The time of the platform's last change stands for that of the cancellation.
  const { rows } = await client.query<Cancelled>(
    `SELECT sale.id, platform_record, payment_reference, platform_updated_at AS cancelled_at, (
       SELECT json_agg(json_build_object('account_id', account_id, 'debit', debit::text, 'credit', credit::text) ORDER BY line.id)
       FROM transaction_entries line WHERE line.transaction_id = entry.id
     ) AS lines
     FROM platform_commissions sale JOIN transactions entry ON entry.id = sale.transaction_id AND NOT is_voided
     WHERE sale.company_id = $1 AND sale.status = 'cancelled' AND reversed_at IS NULL ORDER BY sale.id
     FOR NO KEY UPDATE OF sale`,
    [companyId],
  );
  if (rows.length === 0) return 0;
  const openDay = await readOpenDays(client, companyId);
  const references = rows.flatMap((row) => row.payment_reference ?? []);
  const listed = await findPayments(client, companyId, references);
  const reversals = rows.map((row) => ({ row, ...reverse(row, listed.get(row.payment_reference ?? '')) }));
  const results = await postEntries(
    client,
    reversals.map(({ row, lines }) => {
      const day = row.cancelled_at ? localDateStr(row.cancelled_at) : todayLocal();
      return postingOf(author, openDay(day), row, 'Refund', lines);
    }),
  );
  // More than a filter: for each entry made, the refund is also noted on the payment, if there is
  // one, before keepPayments stores it. Refused reversals don't get reversed_at and come again at
  // the next sync.
  const reversed = reversals.filter((reversal, place) => {
    const result = results[place]!;
    if (result instanceof Refusal) return false;
    reversal.payment?.refunds.push({ ...reversal.refund, transaction_id: result.id, isNew: true });
    return true;
  });
  await keepPayments(client, companyId, listed);
  await client.query('UPDATE platform_commissions SET reversed_at = now() WHERE id = ANY ($1)', [
    reversed.map(({ row }) => row.id),
  ]);
  return reversed.length;
}

/** The buyer gets the money back once, whoever reports that: after another service has, only commission and fees are left to undo. */
function reverse({ lines }: Cancelled, listed: ListedPayment | undefined) {
  // Summed by account, as an entry may touch one more than once and the correction below must meet
  // the same total.
  const sums = new Map<number, number>();
  const add = (accountId: number, cents: number) => sums.set(accountId, (sums.get(accountId) ?? 0) + cents);
  // Credit minus debit swaps the sides: the 77.00 debited to payouts becomes -7700, the 100.00
  // credited to sales becomes 10000.
  for (const { account_id, debit, credit } of lines) add(account_id, toCents(credit)! - toCents(debit)!);
  const sale = lines.find((line) => toCents(line.credit) !== 0)!;
  const cents = toCents(sale.credit)!;
  // What another service has sold, that one gives back.
  const payment = listed?.is_sold && listed.connection_id === null ? listed : undefined;
  const refund = payment && nextRefund(payment, null, cents);
  // The refund is already in the books through another service, so its amount is taken out again.
  // In the example of readSale, sales goes from 10000 to 0 and payouts from -7700 to 2300, against
  // commission -2000 and fees -300.
  if (refund?.twin && payment?.account_id) {
    add(sale.account_id, -cents);
    add(payment.account_id, cents);
  }
  return {
    lines: [...sums].map(([account_id, cents]) => ({ account_id, cents })).filter((line) => line.cents !== 0),
    payment,
    refund: { connection_id: null, cents, place: refund?.place ?? 0, is_itemized: true },
  };
}
