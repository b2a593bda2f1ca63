// Bills of a law firm as Clio has them (version 4), and the entries that follow from one: the receivable, and each payment that was
// the firm's own money. What clients hold in trust is never touched here.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { formatMoney } from '../../../frame/common/money.ts';
import type { AccountMapping } from '../mapping/mapping-module.ts';
import { mappingIncomplete } from '../mapping/mapping-store.ts';
import {
  type BuildOptions,
  type BuildResult,
  type ConnectorEntry,
  type ConnectorLine,
  type Fields,
  finish,
  nothingToPost,
  type Refused,
  refuse,
} from '../runtime/connector.ts';
import { accountOf, centsOf, listOf, sumOf, taxLines } from '../shops/sale-lines.ts';
import { trustRefusal } from './clio-mapping.ts';

export interface ClioMatter {
  id: string;
  display_number: string | null;
  description: string | null;
}

export interface ClioClient {
  id: string;
  name: string | null;
  emails: string[];
}

/**
 * The part of a payment that went to this bill. The amount is in cents.
 */
interface Allocation {
  id: string;
  amount: number;
  date: string | null;
  trust: boolean;
  /** The account in which the money was; the relay takes it from the bank records there. */
  source_account: { id: string | null; name: string | null; type: string | null } | null;
  /**
   * The matter named by the allocation, or else the bill's matter if it has just one.
   */
  matter_id: string | null;
}

/**
 * A bill after normalizeBill. Amounts are whole cents, the state is in lower case, and services
 * and expenses together make the subtotal. The discount is what is taken off, so it is positive as
 * a rule.
 */
export interface ClioBill {
  id: string | null;
  number: string | null;
  state: string;
  currency: string | null;
  issued_at: string | null;
  total: number;
  sub_total: number;
  services: number;
  expenses: number;
  tax: number;
  discount: number;
  interest: number;
  client: ClioClient | null;
  matters: ClioMatter[];
  allocations: Allocation[];
}

/** What becomes of the entry beside its lines. */
export interface ClioEntry extends ConnectorEntry {
  client: ClioClient | null;
  matters: readonly ClioMatter[];
  matter_external_id: string | null;
}

const idOf = (value: unknown): string | null => readText(fieldsOf(value).id);
/**
 * Cuts off the time without any shift of zone: "2025-01-10T23:30:00Z" is 2025-01-10.
 */
const dayOf = (value: unknown): string | null => readText(value)?.slice(0, 10) ?? null;
/**
 * True for a missing value only. A zero is an answer, and must not lead to a fallback.
 */
const nameless = (value: unknown): boolean => value === undefined || value === null;

/**
 * Null only for what is no object. A bill with gaps is still returned, and buildBillEntries
 * decides whether it can be posted. Subtotal and matters are read first, because the split, the
 * discount and the allocations depend on them.
 */
export function normalizeBill(bill: Fields | null): ClioBill | null {
  if (typeof bill !== 'object' || bill === null) return null;
  const subTotal = centsOf(bill.sub_total);
  // Takes a list of matters or a single one, and drops those without an id, as nothing could refer
  // to them.
  const matters = (Array.isArray(bill.matters) ? listOf(bill.matters) : listOf([bill.matter])).flatMap((matter) => {
    const id = idOf(matter);
    return id
      ? [{ id, display_number: readText(matter.display_number), description: readText(matter.description) }]
      : [];
  });
  const client = fieldsOf(bill.client);
  const clientId = idOf(client);
  const email = readText(client.primary_email_address);
  // The currency may be an object with a code or plain text. The tax on services stands in only
  // where the tax sum is missing; the secondary tax is added in both cases. Deleted allocations
  // are left out, so they never become payments.
  return {
    id: readText(bill.id),
    number: readText(bill.number) ?? readText(bill.id),
    state: String(bill.state ?? '').toLowerCase(),
    currency: readText(fieldsOf(bill.currency).code ?? bill.currency)?.toUpperCase() ?? null,
    issued_at: dayOf(bill.issued_at) ?? dayOf(bill.created_at),
    total: centsOf(bill.total),
    sub_total: subTotal,
    ...clioServiceSplit(bill, subTotal),
    tax: centsOf(nameless(bill.tax_sum) ? bill.services_tax : bill.tax_sum) + centsOf(bill.secondary_tax_sum),
    discount: discountOf(bill.discount, subTotal),
    interest: interestOf(bill.interest),
    client: clientId ? { id: clientId, name: readText(client.name), emails: email ? [email] : [] } : null,
    matters,
    allocations: listOf(bill.allocations)
      .filter((allocation) => !allocation.deleted_at)
      .map((allocation) => readAllocation(allocation, matters)),
  };
}

/**
 * A missing source stays null, which buildPayment refuses, rather than passing for the firm's own
 * account. Either sign of trust is enough, the type of the account or the flag. With several
 * matters on the bill none is guessed.
 */
function readAllocation(allocation: Fields, matters: readonly ClioMatter[]): Allocation {
  const source = allocation.source_account ? fieldsOf(allocation.source_account) : null;
  const type = readText(source?.type);
  return {
    id: String(allocation.id ?? ''),
    amount: centsOf(allocation.amount),
    date: dayOf(allocation.date) ?? dayOf(allocation.created_at),
    trust: type?.toLowerCase() === 'trust' || allocation.trust === true,
    source_account: source && { id: idOf(source), name: readText(source.name), type },
    matter_id: idOf(allocation.matter) ?? (matters.length === 1 ? matters[0]!.id : null),
  };
}

/** A share of the subtotal, or an amount. */
function discountOf(given: unknown, subTotal: number): number {
  if (typeof given !== 'object') return centsOf(given);
  const { type, rate, amount } = fieldsOf(given);
  // A stated amount wins over the rate, even if it is zero.
  if (!nameless(amount)) return centsOf(amount);
  if (!/percent/i.test(String(type ?? ''))) return centsOf(rate);
  // 12.5 percent of 33,333 cents is 4,166.625, which becomes 4,167. A rate that is no number takes
  // nothing off.
  return Math.round((subTotal * (Number(rate) || 0)) / 100);
}

function interestOf(given: unknown): number {
  if (typeof given !== 'object') return centsOf(given);
  const { total, amount, balance } = fieldsOf(given);
  return centsOf(total ?? amount ?? balance);
}

/**
 * Written in lower case, because clioServiceSplit lowers the type before it compares. A type in
 * both lists would be summed twice.
 */
const feeTypes = ['timeentry', 'time_entry', 'flatrateentry', 'flat_rate', 'fee', 'service'];
const expenseTypes = ['expenseentry', 'expense_entry', 'hardcostentry', 'softcostentry', 'expense'];

/** Fees and disbursements by the bill's own activities, if these are complete; else as the bill sums them up. */
export function clioServiceSplit(bill: Fields, subTotal: number): { services: number; expenses: number } {
  const activities = listOf(bill.activities);
  const typeOf = (activity: Fields) => String(activity.type ?? '').toLowerCase();
  const sum = (types: readonly string[]) =>
    sumOf<Fields>(
      activities.filter((activity) => types.includes(typeOf(activity))),
      (activity) => centsOf(activity.total),
    );
  // One activity of another type is enough to distrust the sums. An empty list passes this test,
  // so its length is checked separately below.
  const isKnown = activities.every((activity) => [...feeTypes, ...expenseTypes].includes(typeOf(activity)));
  const [fees, costs] = [sum(feeTypes), sum(expenseTypes)];
  // The match must be exact to the cent: 900.00 of fees and 100.00 of costs are used for a
  // subtotal of 1,000.00, but not for 1,000.01.
  if (activities.length > 0 && isKnown && fees + costs === subTotal) return { services: fees, expenses: costs };
  const services = nameless(bill.services_sub_total) ? subTotal : centsOf(bill.services_sub_total);
  // Expenses are the remainder, so that both always make the subtotal, on which the balance of the
  // bill's entry rests. If no sum for services is given, everything counts as services.
  return { services, expenses: subTotal - services };
}

const issuedStates = ['awaiting_payment', 'paid', 'partially_paid', 'overdue', 'unpaid', 'issued'];
/**
 * Needed for every bill. The first one missing is the one named in the refusal.
 */
const required = ['fee_income_account_id', 'ar_account_id', 'deposit_account_id'];

const unmapped = (field: string) => refuse(mappingIncomplete, `Account mapping is missing ${field}.`);

/**
 * Turns a bill into its own entry, followed by one for each payment that can be recorded. The
 * checks on id, accounts and currency come first, and the builders below rely on them where they
 * assert that a value is there.
 */
export function buildBillEntries(bill: ClioBill, mapping: AccountMapping, options: BuildOptions): BuildResult {
  if (!bill.id) return refuse('malformed_bill', 'Bill payload had no id.');
  const missing = required.find((field) => accountOf(mapping, field) === null);
  if (missing) return unmapped(missing);
  const { number, currency, state } = bill;
  // A bill that names no currency is taken to be in that of the books.
  if (currency !== null && currency !== options.base_currency)
    return refuse(
      'currency_mismatch',
      `Bill ${number} is in ${currency} but this company's books are in ${options.base_currency}.`,
    );
  // It claims nothing, and is posted once it is reported as issued.
  if (!issuedStates.includes(state)) return nothingToPost;
  const own = buildOwnEntry(bill, mapping);
  // Without the receivable there is nothing for a payment to settle, so a refused bill takes its
  // payments with it.
  if (!own.ok) return own;
  const payments = bill.allocations.map((allocation) => buildPayment(bill, allocation, mapping, options));
  // A refused payment doesn't hold back the bill or the other payments: it is listed as skipped,
  // and its part of the receivable stays open.
  return {
    ok: true,
    entries: [own, ...payments].flatMap((built) => (built.ok ? built.entries : [])),
    skipped: payments.filter((built) => !built.ok),
  };
}

function buildOwnEntry(bill: ClioBill, mapping: AccountMapping): BuildResult {
  const { id, number, total, services, expenses, tax } = bill;
  // Settles which of discount and interest are in the total. Only with that do the lines below add
  // up.
  const parts = readParts(bill);
  if (!parts)
    return refuse(
      'unreconciled_bill',
      `Bill ${number} is over ${formatMoney(total)}, but its fees, disbursements and taxes do not add up to that. It has not been recorded.`,
    );
  const taxAccount = accountOf(mapping, 'tax_liability_account_id');
  // Asked for only if there is tax, so that a firm without any needn't map an account for it.
  if (tax !== 0 && taxAccount === null) return unmapped('tax_liability_account_id');
  const fees = accountOf(mapping, 'fee_income_account_id')!;
  // Whoever keeps no account of its own for these has them among the fees.
  const line = (field: string, cents: number, memo: string): ConnectorLine => {
    return { account_id: accountOf(mapping, field) ?? fees, cents, memo };
  };
  // Debits are positive and credits negative. Fees and costs of 1,000.00 with a discount of 50.00
  // and tax of 80.00 make a total of 1,030.00: receivable and discount come to 1,080.00, as do
  // income and tax. The entry names a matter only if the bill has exactly one.
  const entry: ClioEntry = {
    ...aboutBill(bill),
    external_type: 'bill',
    external_id: id!,
    date: bill.issued_at,
    memo: `Clio bill ${number}`,
    reference: number,
    transaction_type: 'Clio Invoice',
    isInvoice: true,
    matter_external_id: bill.matters.length === 1 ? bill.matters[0]!.id : null,
    lines: [
      { account_id: accountOf(mapping, 'ar_account_id')!, cents: total },
      { account_id: fees, cents: -services, memo: 'Legal fees' },
      line('expense_recovery_account_id', -expenses, 'Disbursements'),
      line('interest_income_account_id', -parts.interest, 'Interest'),
      line('discount_account_id', parts.discount, 'Discount'),
      ...(tax === 0 ? [] : taxLines(taxAccount!, tax)),
    ],
  };
  return finish(entry);
}

/** Some totals have interest and discounts in them, others don't. Null where nothing fits: no line is ever made up. */
function readParts({ total, sub_total, tax, discount, interest }: ClioBill) {
  // The order counts, as the first reading that fits is taken: the fullest comes first, and the
  // one that ignores both comes last. With a subtotal of 1,000.00, a discount of 100.00, no tax or
  // interest and a total of 1,000.00, the third fits, and no discount is posted.
  const readings = [
    { discount, interest },
    { discount, interest: 0 },
    { discount: 0, interest },
    { discount: 0, interest: 0 },
  ];
  return readings.find((reading) => sub_total - reading.discount + tax + reading.interest === total);
}

const aboutBill = ({ client, matters }: ClioBill) => ({ client, matters, customer_external_id: client?.id ?? null });

/**
 * Records a payment only if it is known to be the firm's own money. Each doubt gives a refusal
 * with its reason, which buildBillEntries passes on as skipped.
 */
function buildPayment(
  bill: ClioBill,
  allocation: Allocation,
  mapping: AccountMapping,
  { trustAccounts }: BuildOptions,
): BuildResult {
  const { id, amount, date, trust, source_account: source, matter_id } = allocation;
  const what = `${formatMoney(amount)} of bill ${bill.number}`;
  // Comes before the test for a source, because the flag alone can mark trust money. Such a
  // payment would otherwise be reported as of unknown origin.
  if (trust)
    return refuse(
      'trust_payment',
      `${what} was paid from the client's trust account${source?.name ? ` "${source.name}"` : ''}. That part stays open here until you record it in your trust accounting.`,
    );
  if (!source) return refusePayment(what);
  const deposit = accountOf(mapping, 'deposit_account_id')!;
  // The mapping may have come to point at a trust account. The firm's own money must not be posted
  // there, so the payment waits for another deposit account.
  const trustName = trustAccounts?.get(deposit);
  if (trustName !== undefined) return refuse(mappingIncomplete, trustRefusal(trustName));
  // Moves the amount from receivables to the deposit account, so its two lines cancel out. `pays`
  // names the bill by the same type and id that buildOwnEntry gives it; if the two differed, the
  // payment would not find its invoice.
  const entry: ClioEntry = {
    ...aboutBill(bill),
    external_type: 'payment',
    external_id: id,
    date,
    memo: `Payment of Clio bill ${bill.number}`,
    reference: bill.number,
    transaction_type: 'Payment',
    matter_external_id: matter_id,
    deposit: { accountId: deposit, cents: amount },
    pays: [{ external_type: 'bill', external_id: bill.id!, cents: amount }],
    lines: [
      { account_id: deposit, cents: amount },
      { account_id: accountOf(mapping, 'ar_account_id')!, cents: -amount },
    ],
  };
  return finish(entry);
}

/** Only the account tells the firm's money from that of its clients. */
const refusePayment = (what: string): Refused =>
  refuse(
    'source_unknown',
    `Clio does not say from which account ${what} was paid. It may be trust money, so it has not been recorded.`,
  );
