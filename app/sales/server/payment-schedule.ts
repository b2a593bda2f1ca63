// Storing payment schedules of estimates and invoices. A form saves its schedule whole; a draw that it still has keeps its
// row, and with it what was paid and billed.
import { readCents, readDate, readText } from '../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../frame/common/money.ts';
import { query, type Runner, type Transaction, transaction } from '../../frame/server/database.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { readId } from '../../frame/server/routes.ts';
import { type Columns, holdRecord, updateRow } from '../../frame/server/rows.ts';
import type { EstimateDraw } from '../common/estimates.ts';
import { annotateDrawStatusByPayment } from '../common/payment-schedule.ts';

export type ScheduleOwner = 'estimate' | 'invoice';

/**
 * Table names for holdRecord come from this fixed list and never from a request, whose owner type
 * has to pass readOwnerType.
 */
const ownerTables: Record<ScheduleOwner, string> = { estimate: 'estimates', invoice: 'invoices' };
const mostDraws = 500;

export function readOwnerType(value: unknown): ScheduleOwner {
  // Only the two exact words pass, in lower case; the result can then index ownerTables.
  if (value !== 'estimate' && value !== 'invoice') throw badRequest('entityType must be estimate or invoice');
  return value;
}

/** A document's draws. Those of an invoice are paid as far as its payments reach. */
export async function readSchedule(
  client: Runner,
  companyId: number,
  type: ScheduleOwner,
  id: number,
): Promise<EstimateDraw[]> {
  // The left join keeps draws that no invoice has billed yet, with a null invoice_number. The id
  // settles the order of draws with the same sort_order.
  const { rows: draws } = await client.query<EstimateDraw>(
    `SELECT draw.*, invoice_number
     FROM payment_schedule_items draw LEFT JOIN invoices ON invoices.id = draw.invoice_id
     WHERE draw.company_id = $1 AND entity_type = $2 AND entity_id = $3 ORDER BY sort_order, draw.id`,
    [companyId, type, id],
  );
  // An estimate has no amount paid, so its draws keep their stored status. For an invoice the
  // status is worked out on each read and not written back.
  if (type === 'estimate' || draws.length === 0) return draws;
  const { rows } = await client.query<{ amount_paid: string }>(
    'SELECT amount_paid FROM invoices WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  return annotateDrawStatusByPayment(draws, rows[0]?.amount_paid ?? 0);
}

export function saveSchedule(
  companyId: number,
  type: ScheduleOwner,
  id: number,
  items: unknown,
): Promise<EstimateDraw[]> {
  return transaction(async (client) => {
    // The document is held before its draws are read, so that two forms saved at once take turns
    // instead of both matching against the same old rows. It also refuses an id that the company
    // doesn't have.
    await holdRecord(client, ownerTables[type], companyId, id);
    return replaceSchedule(client, companyId, type, id, items);
  });
}

/** Makes these the document's draws, for callers who hold the document. Answers them as they are stored. */
export async function replaceSchedule(
  client: Transaction,
  companyId: number,
  type: ScheduleOwner,
  id: number,
  items: unknown,
): Promise<EstimateDraw[]> {
  if (!Array.isArray(items)) throw badRequest('items must be an array');
  if (items.length > mostDraws) throw badRequest(`A payment schedule can have at most ${mostDraws} draws`);
  const { rows: stored } = await client.query<EstimateDraw>(
    `SELECT * FROM payment_schedule_items WHERE company_id = $1 AND entity_type = $2 AND entity_id = $3
     ORDER BY sort_order, id`,
    [companyId, type, id],
  );
  // Matching comes before the delete, because it decides which stored ids survive. An id in the
  // form that isn't among this document's draws becomes null and gets a new row, so a form can't
  // take over a draw of another document.
  const draws = matchStored(items.map(readDraw), stored);
  // With no ids left to keep, the condition holds for every row: an empty list clears the
  // schedule.
  await client.query(
    `DELETE FROM payment_schedule_items
     WHERE company_id = $1 AND entity_type = $2 AND entity_id = $3 AND id <> ALL ($4)`,
    [companyId, type, id, draws.flatMap((draw) => draw.id ?? [])],
  );
  // A matched draw hits its own id and is updated; a new one takes the next id of the sequence.
  // The update names neither payment_id nor invoice_id, which is how a draw keeps what paid and
  // billed it. PostgreSQL refuses to update a row twice in one such statement, so matchStored must
  // hand out each id once. The place feeds the rows in the order of the form, whatever their
  // sort_order.
  const { rows } = await client.query<EstimateDraw>(
    `INSERT INTO payment_schedule_items AS draw
       (id, company_id, entity_type, entity_id, label, amount, due_date, due_condition, status, sort_order)
     SELECT COALESCE(id, nextval('payment_schedule_items_id_seq')), $1, $2, $3, label, amount, due_date, due_condition,
       status, sort_order
     FROM json_to_recordset($4) AS given
       (id integer, label text, amount numeric, due_date date, due_condition text, status text, sort_order integer, place integer)
     ORDER BY place
     ON CONFLICT (id) DO UPDATE SET label = excluded.label, amount = excluded.amount, due_date = excluded.due_date,
       due_condition = excluded.due_condition, status = excluded.status, sort_order = excluded.sort_order
     RETURNING draw.*, (SELECT invoice_number FROM invoices WHERE id = draw.invoice_id)`,
    [companyId, type, id, JSON.stringify(draws.map((draw, place) => ({ ...draw, place })))],
  );
  return rows;
}

/**
 * Runs on the caller's client, so within a transaction it is undone with the rest. Having no draws
 * is no error.
 */
export async function deleteSchedule(
  client: Runner,
  companyId: number,
  type: ScheduleOwner,
  id: number,
): Promise<void> {
  await client.query(
    'DELETE FROM payment_schedule_items WHERE company_id = $1 AND entity_type = $2 AND entity_id = $3',
    [companyId, type, id],
  );
}

/** Changes the fields of one draw that the body names. */
export function changeDraw(companyId: number, drawId: number | null, body: unknown): Promise<EstimateDraw> {
  const fields = fieldsOf(body);
  const columns: Columns = {};
  // Only undefined counts as not sent. A value that is sent but can't be read is still written: an
  // amount of "soon" becomes 0.00, and such a label becomes empty.
  if (fields.label !== undefined) columns.label = readText(fields.label) ?? '';
  if (fields.amount !== undefined) columns.amount = centsToDecimal(readCents(fields.amount) ?? 0);
  if (fields.due_date !== undefined) columns.due_date = readDate(fields.due_date);
  if (fields.due_condition !== undefined) columns.due_condition = readText(fields.due_condition);
  if (Object.keys(columns).length === 0) throw badRequest('No fields to update');
  return updateDraw(companyId, drawId, columns);
}

/** Records nothing in the books: the payment itself does. */
export function markDrawPaid(companyId: number, drawId: number | null, paymentId: unknown): Promise<EstimateDraw> {
  // The payment id is stored as a note on the draw, and is null where none can be read. Later
  // saves of the schedule leave it in place.
  return updateDraw(companyId, drawId, { status: 'paid', payment_id: readId(paymentId) });
}

async function updateDraw(companyId: number, drawId: number | null, columns: Columns): Promise<EstimateDraw> {
  // A single statement needs no transaction, so it runs on the plain query. A null id skips it and
  // ends in the same refusal as a draw that isn't the company's.
  const draw =
    drawId && (await updateRow<EstimateDraw>({ query }, 'payment_schedule_items', companyId, drawId, columns));
  if (!draw) throw notFound('Schedule item not found');
  return draw;
}

/**
 * A draw as a form sends it, cleaned up. A null id or status means that the form didn't say, and
 * matchStored fills it in.
 */
interface GivenDraw {
  id: number | null;
  label: string;
  amount: string;
  due_date: string | null;
  due_condition: string | null;
  status: string | null;
  sort_order: number;
}

function readDraw(item: unknown, index: number): GivenDraw {
  const fields = fieldsOf(item);
  // Number turns null and an empty string into 0, which would move such a draw to the front; NaN
  // makes it fall back to its index below.
  const place = isEmptyField(fields.sort_order) ? Number.NaN : Number(fields.sort_order);
  // Unreadable values don't refuse the form: the third draw without a label becomes "Payment 3",
  // and a missing amount 0.00. A sort_order has to be whole and fit a 32-bit integer column, so
  // 1.5 or 2 ** 31 gives way to the index.
  return {
    id: readId(fields.id),
    label: readText(fields.label) ?? `Payment ${index + 1}`,
    amount: centsToDecimal(readCents(fields.amount) ?? 0),
    due_date: readDate(fields.due_date),
    due_condition: readText(fields.due_condition),
    status: fields.status === 'paid' || fields.status === 'pending' ? fields.status : null,
    sort_order: Number.isInteger(place) && Math.abs(place) < 2 ** 31 ? place : index,
  };
}

/** A draw is a stored one by its id, or where a form sends none, by its label and amount. */
function matchStored(draws: GivenDraw[], stored: readonly EstimateDraw[]): GivenDraw[] {
  // Stored draws that nobody has claimed yet. Taking one removes it, so two equal draws in a form
  // can't both get the same row: the second becomes a new one.
  const left = new Map(stored.map((draw) => [draw.id, draw]));
  const take = (found: EstimateDraw | undefined) => {
    if (found) left.delete(found.id);
    return found;
  };
  // All ids are matched before any label. Otherwise a draw without an id could take the row that a
  // later draw names.
  const byId = draws.map((draw) => take(left.get(draw.id ?? 0)));
  return draws.map((draw, index) => {
    // Amounts are compared as text, which works because both sides have two decimals: a sent 150
    // has become "150.00" in readDraw, as it is stored.
    const same =
      byId[index] ?? take([...left.values()].find((each) => each.label === draw.label && each.amount === draw.amount));
    // The form's status goes first, then the stored one, so a form that doesn't mention it leaves
    // a paid draw paid.
    return { ...draw, id: same?.id ?? null, status: draw.status ?? same?.status ?? 'pending' };
  });
}
