// Billing estimates: whole, by a percentage or by draws of the payment schedule. Each way makes one invoice that is in the
// books at once, and never bills more than what is left.
import { isPercentLine, lineTypeOf } from '../../../documents/common/line-types.ts';
import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import { holdSeries } from '../../../documents/server/numbers.ts';
import { readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { toTenThousandths } from '../../../frame/common/quantities.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { readTags } from '../../../ledger/server/dimensions/tags.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { partToBill } from '../../common/estimate-billing.ts';
import type { EstimateDraw, EstimateInvoice } from '../../common/estimates.ts';
import type { SavedInvoice } from '../../common/invoices.ts';
import { invoiceKind, isOwedSql } from '../invoices/invoice-kind.ts';
import { insertInvoice } from '../invoices/invoices.ts';
import { readSchedule } from '../payment-schedule.ts';
import { differenceLine, type OpenLine, takePart } from './estimate-part.ts';
import { holdEstimate } from './estimates.ts';

/**
 * What `bill` reads once it holds the estimate. The sums hold only within that transaction; the
 * next request has to read them again.
 */
interface OpenEstimate {
  estimate: DocumentRow;
  totalCents: number;
  billed: Billed;
  /** What no invoice has billed yet. */
  openCents: number;
}

interface Billed {
  cents: number;
  /**
   * Discounts on the whole document that invoices have taken. They are counted apart from `cents`
   * because `insertPart` spreads the estimate's discount over its invoices too.
   */
  discountCents: number;
  /** Numbers of the invoices that somebody owes or has paid. */
  invoices: string[];
}

/** Makes an invoice of the whole estimate. */
export function convertEstimate(author: Author, id: number, body: unknown): Promise<EstimateInvoice> {
  return bill(author, id, body, async (client, open) => {
    const { estimate, billed, totalCents } = open;
    // Without invoices the open amount equals the total, so `limitToOpen` lets even an estimate of
    // 0.00 pass.
    if (billed.invoices.length > 0)
      throw badRequest(
        `${estimate.estimate_number} is billed by ${billed.invoices.join(', ')} already. What is left can be billed in parts.`,
      );
    const invoice = await insertPart(client, author, open, totalCents);
    // The two ways to bill in parts have no such update, even when they use up the total.
    await client.query("UPDATE estimates SET status = 'converted', updated_at = now() WHERE id = $1", [id]);
    return { ...invoice, message: `Converted to invoice ${invoice.invoice_number}` };
  });
}

/** Bills `percent` of the estimate's total, or with `rest` all that is left of it. */
export function billPercentage(author: Author, id: number, body: unknown): Promise<EstimateInvoice> {
  const fields = fieldsOf(body);
  const percent = readDecimal(fields.percent, { digits: 9, decimals: 4 });
  const takesRest = fields.rest === true;
  // The comparison is negated because NaN fails every comparison and would slip through `<= 0`.
  // More than 100 passes here; `limitToOpen` refuses what exceeds the open amount.
  if (!takesRest && !(Number(percent) > 0)) throw badRequest('Please enter a valid percentage');
  return bill(author, id, body, async (client, open) => {
    // The percentage is taken of the total, not of what is left: 50 % of 172.54 is 86.27 the
    // second time too.
    const cents = takesRest ? open.openCents : sumPercentages([{ cents: open.totalCents, percent: percent! }]);
    const part = takesRest ? 'Rest' : `${percent}%`;
    const note = readText(fields.description) ?? `${part} of estimate ${open.estimate.estimate_number}`;
    const invoice = await insertPart(client, author, open, cents, note);
    return { ...invoice, message: `Progress invoice created: ${invoice.invoice_number}` };
  });
}

/** Bills the draws of the payment schedule that `draw_ids` names, each of them once. */
export function billDraws(
  author: Author,
  id: number,
  body: unknown,
): Promise<EstimateInvoice & { draws_invoiced: number }> {
  const fields = fieldsOf(body);
  // A set, so that an id given twice counts once. Its size is compared below with the draws found,
  // and an id that is no longer in the schedule makes them too few.
  const drawIds = new Set(Array.isArray(fields.draw_ids) ? fields.draw_ids.map(readId) : []);
  if (drawIds.size === 0) throw badRequest('Select at least one draw to invoice.');
  return bill(author, id, body, async (client, open) => {
    const schedule = await readSchedule(client, author.companyId, 'estimate', id);
    const draws = schedule.filter((draw) => drawIds.has(draw.id));
    if (draws.length < drawIds.size)
      throw badRequest('The payment schedule was changed meanwhile. Choose the draws anew.');
    // This has to come before the sum, or a draw could be billed again as long as enough of the
    // estimate is open.
    refuseBilled(draws);
    const cents = draws.reduce((sum, draw) => sum + toCents(draw.amount)!, 0);
    const labels = draws.map((draw) => draw.label).join(', ');
    const note = readText(fields.description) ?? `${labels} (estimate ${open.estimate.estimate_number})`;
    const invoice = await insertPart(client, author, open, cents, note);
    // Marks the draws in the transaction that makes the invoice, so both are kept or neither.
    // `refuseBilled` goes by this mark.
    await client.query('UPDATE payment_schedule_items SET invoice_id = $1 WHERE id = ANY ($2)', [
      invoice.id,
      draws.map((draw) => draw.id),
    ]);
    const count = countOf(draws.length, 'draw');
    return {
      ...invoice,
      draws_invoiced: draws.length,
      message: `Invoice ${invoice.invoice_number} created for ${count}`,
    };
  });
}

/** Holds the estimate in the house's order of locks, and does the work once for each request. */
function bill<Answer extends object>(
  author: Author,
  id: number,
  body: unknown,
  work: (client: Transaction, open: OpenEstimate) => Promise<Answer>,
): Promise<Answer> {
  const { companyId } = author;
  // `estimate_id` comes after the spread, so a field of that name in the body can't replace the id
  // of the route.
  return postOnce(companyId, { ...fieldsOf(body), estimate_id: id }, async (client) => {
    // The number series is held before the estimate. Code that took the two in the opposite order
    // could wait for this one while this one waits for it.
    await holdSeries(client, companyId, invoiceKind);
    const estimate = await holdEstimate(client, companyId, id);
    // Read only after the estimate is held: a request that had to wait then sees the invoice of
    // the one before it. Read earlier, two requests could both bill the same open amount.
    const billed = await readBilled(client, id);
    const totalCents = toCents(estimate.total_amount)!;
    return work(client, { estimate, billed, totalCents, openCents: totalCents - billed.cents });
  });
}

async function insertPart(
  client: Transaction,
  author: Author,
  open: OpenEstimate,
  askedCents: number,
  note?: string,
): Promise<SavedInvoice & { invoice_id: number }> {
  const { companyId } = author;
  const { estimate } = open;
  const targetCents = limitToOpen(open, askedCents);
  // Compared with the limited amount, not the asked one. The last invoice takes the quantities
  // left as they are, so rounded shares leave no remainder on a line.
  const isLast = targetCents === open.openCents;
  const openLines = await readOpenLines(client, estimate);
  // Invoices may have taken more discount than the estimate now gives; the part then gets 0
  // instead of a negative discount. Of 5.00, a first half takes 2.50 and leaves 2.50.
  const openDiscountCents = toCents(estimate.discount_amount)! - open.billed.discountCents;
  const part = takePart(openLines, Math.max(openDiscountCents, 0), targetCents, isLast);
  // `line.id` belongs to the estimate's line. The invoice's line must get an id of its own, and
  // `linkInvoice` needs the old one to connect the two.
  const items: Record<string, unknown>[] = part.lines.map((line) => ({ ...line, id: null, estimate_item_id: line.id }));
  // The note moves the other lines down by one place. `linkInvoice` matches lines by place, so
  // `items` must not change once the invoice is inserted.
  if (note) items.unshift({ line_type: 'info', description: note });
  if (part.differenceCents !== 0) items.push(differenceLine(part.differenceCents));
  const discount_amount = centsToDecimal(part.discountCents);
  const content = { ...(await readInvoiceHeader(client, companyId, estimate)), discount_amount, items };
  const invoice = await insertInvoice(client, author, content, 'program');
  await linkInvoice(client, companyId, estimate, invoice.id, items);
  return { ...invoice, invoice_id: invoice.id };
}

function limitToOpen({ estimate, openCents, billed }: OpenEstimate, askedCents: number): number {
  // Comes first so that an estimate of 0.00 can be billed once. After that, an amount of zero is
  // refused, such as 0.001 % of 172.54, which rounds to no cents.
  if (billed.invoices.length === 0 && askedCents === openCents) return openCents;
  if (askedCents <= 0) throw badRequest('This comes to nothing that could be billed');
  if (openCents <= 0)
    throw badRequest(`${estimate.estimate_number} is billed already, by ${billed.invoices.join(', ')}`);
  // Rounded parts can add up to more than the total. After nine invoices of 11.01 on 110.06, a
  // tenth asks for 11.01 and is billed the 10.97 left. What is still above the open amount is
  // refused.
  const cents = partToBill(askedCents, openCents, billed.invoices.length);
  if (cents <= openCents) return cents;
  const [asked, left] = [askedCents, openCents].map((cents) => formatMoney(cents, ''));
  throw badRequest(`${asked} is too much: of ${estimate.estimate_number}, ${left} is left to bill`);
}

/**
 * `days` sets the due date and `name` is what the invoice says, so the two must change together.
 */
const usualTerms = { days: 30, name: 'Net 30' };

async function readInvoiceHeader(client: Runner, companyId: number, estimate: DocumentRow) {
  const { customer_id, currency, exchange_rate, tax_rate, tax_code_id, notes, sales_rep_id, custom_fields } = estimate;
  // The invoice is dated today, whatever the estimate's date, and falls due 30 days later. The
  // exchange rate is still the estimate's.
  const invoice_date = todayLocal();
  return {
    ...{ customer_id, currency, exchange_rate, tax_code_id, notes, sales_rep_id, custom_fields },
    tax_rate: tax_rate ?? 0,
    ...(await readTags(client, companyId, 'estimate', estimate.id)),
    invoice_date,
    due_date: addDays(invoice_date, usualTerms.days),
    payment_terms: usualTerms.name,
  };
}

async function readBilled(client: Runner, estimateId: number): Promise<Billed> {
  const { rows } = await client.query<{ total_amount: string; discount_amount: string; invoice_number: string }>(
    `SELECT total_amount, discount_amount, invoice_number
     FROM estimate_invoices link JOIN invoices ON invoices.id = link.invoice_id
     WHERE link.estimate_id = $1 AND ${isOwedSql()} ORDER BY link.id`,
    [estimateId],
  );
  // Without rows this is 0, 0 and an empty list, which `convertEstimate` and `limitToOpen` take as
  // not billed yet. Invoices that `isOwedSql` leaves out free their amounts again.
  return {
    cents: rows.reduce((sum, invoice) => sum + toCents(invoice.total_amount)!, 0),
    discountCents: rows.reduce((sum, invoice) => sum + toCents(invoice.discount_amount)!, 0),
    invoices: rows.map((invoice) => invoice.invoice_number),
  };
}

interface OpenEstimateLine extends OpenLine {
  id: number;
  amount: string;
}

/** The estimate's lines less what invoices bill of them. The rates are those that the customer has seen. */
async function readOpenLines(client: Runner, estimate: DocumentRow): Promise<OpenEstimateLine[]> {
  // A line's own tax rate wins, even 0; only a missing one falls back to the estimate's and then
  // to 0.
  const { rows } = await client.query<OpenEstimateLine & Record<'billed_quantity' | 'billed_amount', string>>(
    `SELECT item.id, line_type, description, quantity, unit_price, COALESCE(tax_rate, $2, 0) AS tax_rate, tax_code_id,
       amount, product_id, account_id, from_group_id, billed_quantity, billed_amount
     FROM estimate_items item CROSS JOIN LATERAL (
       SELECT COALESCE(sum(line.quantity), 0) AS billed_quantity, COALESCE(sum(line.amount), 0) AS billed_amount
       FROM invoice_items line JOIN invoices ON invoices.id = line.invoice_id
       WHERE line.estimate_item_id = item.id AND ${isOwedSql()}
     ) billed
     WHERE item.estimate_id = $1 ORDER BY sort_order, item.id`,
    [estimate.id, estimate.tax_rate],
  );
  // Of 12 mugs with 6 billed, 120000 − 60000 ten-thousandths are open. Lines with nothing open
  // drop out, except those that never had a quantity and percent lines: these must be on each
  // invoice, as they are taken of its other lines.
  return rows
    .map(({ billed_quantity, billed_amount, ...line }) => ({
      ...line,
      openQuantity: toTenThousandths(line.quantity)! - toTenThousandths(billed_quantity)!,
      openCents: toCents(line.amount)! - toCents(billed_amount)!,
    }))
    .filter(
      (line) => line.openQuantity !== 0 || Number(line.quantity) === 0 || isPercentLine(lineTypeOf(line.line_type)),
    );
}

async function linkInvoice(
  client: Runner,
  companyId: number,
  estimate: DocumentRow,
  invoiceId: number,
  items: readonly Record<string, unknown>[],
): Promise<void> {
  // `readBilled` finds invoices through this row. `estimate` was read before any change, so its
  // status is still the one from before a conversion.
  await client.query(
    'INSERT INTO estimate_invoices (company_id, estimate_id, invoice_id, status_before) VALUES ($1, $2, $3, $4)',
    [companyId, estimate.id, invoiceId, estimate.status],
  );
  // `place` counts from 1 and `sort_order` from 0: after a note, the first line has place 2 and
  // `sort_order` 1. Notes and differences have no estimate line and stay unlinked. Without the
  // links `readOpenLines` would take billed quantities for open.
  await client.query(
    `UPDATE invoice_items line SET estimate_item_id = given.id
     FROM unnest($2::integer[]) WITH ORDINALITY AS given (id, place)
     WHERE invoice_id = $1 AND sort_order = place - 1 AND given.id IS NOT NULL`,
    [invoiceId, items.map((item) => item.estimate_item_id ?? null)],
  );
}

function refuseBilled(draws: readonly EstimateDraw[]): void {
  // Names the first billed draw only; one of them is enough to refuse the whole request.
  const billed = draws.find((draw) => draw.invoice_id !== null);
  if (billed) throw badRequest(`"${billed.label}" is billed by invoice ${billed.invoice_number} already`);
}
