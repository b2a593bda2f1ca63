// What is expected to come in and to go out, from everything that the books know of the coming months. Amounts are cents.

import {
  calculateMemorizedTransactionDates,
  calculateNextOccurrence,
} from '../../../automation/common/template-dates.ts';
import { isFrequency, type TemplateData, type TemplateKind } from '../../../automation/common/templates.ts';
import { computeMemorizedTemplateTotals, parseTemplateData } from '../../../documents/common/template-totals.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { shareCents, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { journalWithoutPay } from '../../../ledger/server/journal/journal-view.ts';
import { findUndepositedFunds } from '../../../receivables/server/deposits/undeposited-funds.ts';
import { sumAccounts } from '../../../reports/server/engine/account-sums.ts';
import { readOpenBills, readOwedInvoices } from '../../../reports/server/lists/open-documents.ts';
import type { Adjustment, Scenario } from '../../common/forecast/forecast.ts';
import { advanceByFrequency, expandOccurrences } from '../../common/forecast/forecast-periods.ts';
import type { ExpectedCash } from '../../common/forecast/projection.ts';
import { wholeScope } from '../account-figures.ts';
import { lagForCustomer, type PaymentLag } from './payment-lag.ts';

/**
 * Both ends are YYYY-MM-DD days. What is dated today already counts in the balance, so entries are
 * taken from the day after it, while `end` itself still belongs to the horizon.
 */
export interface Horizon {
  companyId: number;
  today: string;
  end: string;
}

/** What bank accounts hold at the end of the day. */
export async function readBankCash(client: Runner, companyId: number, day: string): Promise<number> {
  return readBalance(client, companyId, await bankAccounts(client, companyId), day);
}

/**
 * The account type alone decides. The opening balance, the undeposited funds and the journal
 * templates all go by this list, so that the same account is never cash for one of them and not
 * for another.
 */
async function bankAccounts(client: Runner, companyId: number): Promise<number[]> {
  const { rows } = await client.query<{ id: number }>(
    "SELECT id FROM accounts WHERE company_id = $1 AND account_type = 'Bank'",
    [companyId],
  );
  return rows.map(({ id }) => id);
}

/**
 * One span is asked for, open at its start, so the first figure of each account is its balance
 * since the books began. Without any sums the result is 0.
 */
async function readBalance(client: Runner, companyId: number, accounts: number[], day: string): Promise<number> {
  const sums = await sumAccounts(client, wholeScope(companyId), { spans: [{ from: null, to: day }], accounts });
  return [...sums.values()].reduce((cents, [balance]) => cents + balance!, 0);
}

/** Checks and deposits that are dated ahead: the documents that they pay are open no more, and the bank hasn't seen them. */
export async function readBankEntries(client: Runner, { companyId, today, end }: Horizon): Promise<ExpectedCash[]> {
  // Lines are summed per transaction before anything is listed, so a transfer between two bank
  // accounts nets to 0 and HAVING drops it. An empty description falls back to the type, then to
  // 'Entry'. Voided entries move no money and are left out.
  const { rows } = await client.query<{ id: number; date: string; label: string; amount: string }>(
    `SELECT entry.id, entry.transaction_date AS date, amount,
       COALESCE(NULLIF(entry.description, ''), entry.transaction_type, 'Entry') AS label
     FROM (
       SELECT transaction_id, sum(debit - credit) AS amount
       FROM transaction_entries line JOIN accounts account ON account.id = account_id
       WHERE account.company_id = $1 AND account_type = 'Bank' AND transaction_date > $2 AND transaction_date <= $3
       GROUP BY transaction_id HAVING sum(debit - credit) <> 0
     ) moved JOIN ${journalWithoutPay.entries} entry ON entry.id = transaction_id
     WHERE is_voided IS NOT TRUE ORDER BY entry.id`,
    [companyId, today, end],
  );
  // Debits less credits gives the sign: a check that credits the bank with 70.00 arrives as -70.00
  // and becomes -7000 cents.
  return rows.map(({ id, date, label, amount }) => {
    return { source: 'entry', source_id: id, label, committed: true, expected_date: date, cents: toCents(amount)! };
  });
}

/** Customers have paid it, and nobody has taken it to the bank yet. */
export async function readUndeposited(client: Runner, { companyId, today }: Horizon): Promise<ExpectedCash[]> {
  const id = await findUndepositedFunds(client, companyId);
  // Where that account is itself of type Bank, readBankCash has counted its balance already, and a
  // line here would count the money twice.
  if (id === null || (await bankAccounts(client, companyId)).includes(id)) return [];
  const cents = await readBalance(client, companyId, [id], today);
  const label = 'Undeposited Funds';
  // The whole balance stands as one line that is dated today, so it lands at the start of the
  // forecast whatever the age of the single payments.
  return [{ source: 'deposit', source_id: id, label, committed: true, expected_date: today, cents }];
}

export async function readInvoiceCash(
  client: Runner,
  { companyId, end }: Horizon,
  lag: PaymentLag,
  scenario: Scenario | null,
): Promise<ExpectedCash[]> {
  // Only the end of the horizon is passed on. Overdue invoices come along and keep their old
  // dates, which may lie before today.
  const invoices = await readOwedInvoices(client, companyId, end);
  // Tens of thousands of them fall due on a few hundred days.
  const known = new Map<string, string>();
  // The key holds the date and the days, since customers with different lags share due dates. Each
  // distinct pair is computed once per call.
  const moved = (date: string, days: number) => {
    const key = `${date} ${days}`;
    const day = known.get(key) ?? addDays(date, days);
    known.set(key, day);
    return day;
  };
  return invoices.map(({ invoiceId, invoiceNumber, invoiceDate, dueDate, customerId, customerName, balanceDue }) => {
    // The line reports the customer's own lag alone, and the scenario's delay goes into the date
    // only. With a lag of 3 and a delay of 14, an invoice due on March 1 is expected on March 18,
    // with `lag_days` 3.
    const days = lagForCustomer(lag, customerId);
    return {
      source: 'invoice',
      source_id: invoiceId,
      label: [customerName, invoiceNumber].filter(Boolean).join(' · '),
      committed: true,
      lag_days: days,
      expected_date: moved(dueDate ?? invoiceDate, days + (scenario?.collection_delay_days ?? 0)),
      cents: toCents(balanceDue)!,
    };
  });
}

export async function readBillCash(client: Runner, { companyId, end }: Horizon): Promise<ExpectedCash[]> {
  // The reader takes the shape of a report call, so it gets an empty query and no body: no filter
  // of a user narrows the bills.
  const bills = await readOpenBills(client, { companyId, query: {}, body: undefined }, end);
  // Bills are expected on their due date, or on the bill date where there is none. Neither a lag
  // nor the scenario's delay moves them, because both describe how customers pay. Subtracting from
  // 0 makes the amount an outflow, and keeps a zero from turning into -0.
  return bills.map(({ billId, billNumber, billDate, dueDate, vendorName, balanceDue }) => ({
    source: 'bill',
    source_id: billId!,
    label: [vendorName, billNumber].filter(Boolean).join(' · '),
    committed: true,
    expected_date: dueDate ?? billDate,
    cents: 0 - toCents(balanceDue)!,
  }));
}

/**
 * `frequency` is plain text because stored rows may hold values outside the known ones, and
 * `template_data` is unknown until it is parsed. For an invoice, `entity_id` is the customer whose
 * lag applies.
 */
interface TemplateRow {
  id: number;
  transaction_type: TemplateKind;
  template_name: string;
  entity_id: number;
  frequency: string;
  days_in_advance: number;
  next_date: string;
  end_date: string | null;
  template_data: unknown;
}

/** Memorized transactions, on the days on which their documents are really made, and paid. */
export async function readRecurringCash(
  client: Runner,
  horizon: Horizon,
  lag: PaymentLag,
  scenario: Scenario | null,
): Promise<ExpectedCash[]> {
  const { rows } = await client.query<TemplateRow>(
    `SELECT id, transaction_type, template_name, entity_id, frequency, days_in_advance, next_date, end_date, template_data
     FROM memorized_transactions
     WHERE company_id = $1 AND is_active AND status = 'active' AND frequency <> 'manual' ORDER BY id`,
    [horizon.companyId],
  );
  // Bank accounts and exchange rates are read once here. The function that comes back then prices
  // each template without another query.
  const amountOf = await readTemplateAmounts(client, horizon.companyId);
  return rows.flatMap((template) => {
    const cents = amountOf(template);
    // A template that moves no cash, such as a journal entry between two accounts that aren't
    // banks, is dropped before its dates are worked out.
    if (cents === 0) return [];
    const isInvoice = template.transaction_type === 'invoice';
    const lagDays = isInvoice ? lagForCustomer(lag, template.entity_id) : 0;
    const delay = isInvoice ? (scenario?.collection_delay_days ?? 0) : 0;
    // The horizon limits the documents' own dates, and lag and delay are added afterwards. An
    // expected date can therefore lie beyond `end`.
    return documentDates(template, horizon).map((dueDate): ExpectedCash => {
      return {
        source: 'recurring',
        source_id: template.id,
        label: template.template_name,
        committed: false,
        ...(isInvoice && { lag_days: lagDays }),
        expected_date: addDays(dueDate, lagDays + delay),
        cents,
      };
    });
  });
}

/** When the documents from today on are due. Entries move money on their own date. */
function documentDates(template: TemplateRow, { today, end }: Horizon): string[] {
  const isDocument = template.transaction_type === 'invoice' || template.transaction_type === 'bill';
  const first = calculateMemorizedTransactionDates(template);
  // The walk below goes by the day on which a document is made, while callers need the day on
  // which it is due. This map leads from one to the other. It starts with the first occurrence,
  // because `next` only records those that follow.
  const due = new Map([[first.invoiceDate, first.dueDate]]);
  const next = (date: string) => {
    // Older books may hold frequencies that nobody knows: those never step.
    if (!isFrequency(template.frequency)) return null;
    const { invoiceDate, dueDate } = calculateNextOccurrence(template, date);
    due.set(invoiceDate, dueDate);
    return invoiceDate;
  };
  const dates = expandOccurrences(first.invoiceDate, next, template.end_date, { from: today, to: end });
  // The lookup can't miss: each date is either the first one or one that `next` has returned and
  // recorded.
  return dates.map((date) => (isDocument ? due.get(date)! : date));
}

/** In dollars: above 0 for what comes in. */
async function readTemplateAmounts(client: Runner, companyId: number) {
  const bankIds = new Set(await bankAccounts(client, companyId));
  // DISTINCT ON keeps the first row of each currency, and the order by falling `rate_date` makes
  // that the newest rate.
  const { rows: rates } = await client.query<{ currency: string; rate: string }>(
    `SELECT DISTINCT ON (to_currency) to_currency AS currency, rate FROM exchange_rates
     WHERE from_currency = 'USD' ORDER BY to_currency, rate_date DESC`,
  );
  const rateOf = new Map(rates.map(({ currency, rate }) => [currency, rate]));
  return ({ transaction_type, template_data }: TemplateRow): number => {
    if (transaction_type === 'invoice' || transaction_type === 'bill') {
      const { total_amount, currency_code } = computeMemorizedTemplateTotals(template_data);
      // The rates lead from USD to the other currency, so a total is taken at 1 over the rate:
      // 80.00 at a rate of 0.8 makes 10000 cents. A currency without a rate, USD among them,
      // counts one to one.
      const cents = shareCents(toCents(total_amount)!, 1, Number(rateOf.get(currency_code.toUpperCase()) ?? 1));
      return transaction_type === 'invoice' ? cents : 0 - cents;
    }
    const { entries = [] } = parseTemplateData(template_data) as TemplateData;
    // Only the bank side of an entry is cash. Rent that debits an expense and credits the bank
    // with 100 gives -10000 cents, and without a bank line the sum is 0. Ids inside the stored
    // data may be text, so they are compared as numbers.
    const ofBanks = entries.filter(({ account_id }) => bankIds.has(Number(account_id)));
    return ofBanks.reduce((sum, { debit, credit }) => sum + (toCents(debit) ?? 0) - (toCents(credit) ?? 0), 0);
  };
}

/** What people know is coming, and no document says. Only what is confirmed is certain. */
export function adjustmentCash(adjustments: readonly Adjustment[], { today, end }: Horizon): ExpectedCash[] {
  // The amount keeps the sign that it was entered with, so one list serves for income and for
  // costs.
  return adjustments.flatMap(({ id, label, amount, expected_date, confidence, recurs, recurs_until }) => {
    const next = (date: string) => advanceByFrequency(date, recurs);
    // The walk starts at the first expected date, however old, and keeps only what falls from
    // today to `end`. A weekly cost that began 363 days ago thus counts next tomorrow, and its 52
    // earlier dates don't count.
    return expandOccurrences(expected_date, next, recurs_until, { from: today, to: end }).map(
      (date): ExpectedCash => ({
        source: 'adjustment',
        source_id: id,
        label,
        committed: confidence === 'confirmed',
        confidence,
        expected_date: date,
        cents: toCents(amount)!,
      }),
    );
  });
}
