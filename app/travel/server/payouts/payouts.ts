// Pays an agent the shares of commissions that have arrived: one payment for many bookings. A run can be taken back.
import { freeCheckNumber, keepCheckNumber } from '../../../checks/server/checks/spent-numbers.ts';
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, sumCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { refuseIfReconciled } from '../../../ledger/server/reconciliation/reconciled-lock.ts';
import type { CreatedRun, PayoutRun } from '../../common/payouts.ts';
import { expandMonthBound } from '../booking-sql.ts';
import { memos, postBookings } from '../bookings/booking-entries.ts';
import { tagEntries } from '../bookings/entry-tags.ts';
import { lineOf, readHeld, sumOf } from '../bookings/held-amounts.ts';
import { ensureAdjustmentsAccount, ensureTravelAccounts, requireDepositAccount } from '../travel-accounts.ts';
import { payoutOwner } from './payout-entry.ts';
import { selectEligibleBookings } from './payout-reads.ts';

/**
 * One extra amount on top of the commissions, or taken off them if it is negative. An
 * expense_account_id of null means that the common adjustments account is charged. Amounts of 0
 * don't get this far, since readAdjustments leaves them out.
 */
interface Adjustment {
  description: string;
  cents: number;
  expense_account_id: number | null;
}

/** `total_payout` is what the page has shown: where it differs, somebody has changed a percent since. */
export async function createPayout(client: Transaction, author: Author, body: unknown): Promise<CreatedRun> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  const rep = await requireAgent(client, companyId, fields.sales_rep_id);
  const payment_date = readDate(fields.payment_date);
  if (payment_date === null) throw badRequest('Enter a payment date');
  const adjustments = readAdjustments(fields.adjustments);
  await requireExpenseAccounts(client, companyId, adjustments);
  const accounts = await ensureTravelAccounts(client, companyId);
  // The common account is asked for only if an adjustment names none of its own. Otherwise the 0
  // is not used, because each `id ?? adjustmentsId` below then finds an id.
  const adjustmentsId = adjustments.some(({ expense_account_id: id }) => id === null)
    ? await ensureAdjustmentsAccount(client, companyId)
    : 0;
  const bankId = await requireDepositAccount(client, companyId, fields.bank_account_id, 'Pick a bank account');
  const period_start = expandMonthBound(readText(fields.period_start), false);
  const period_end = expandMonthBound(readText(fields.period_end), true);
  // The bookings have to be locked before their amounts are added up, or the total could rest on
  // shares that another transaction is just changing.
  const bookings = await takeBookings(client, companyId, rep.id, [period_start, period_end], fields.booking_ids);
  const ids = bookings.map(({ id }) => id);
  const base = sumCents(bookings.map(({ agent_owed }) => agent_owed));
  const adjusted = adjustments.reduce((sum, { cents }) => sum + cents, 0);
  // Everything is added in whole cents. Two bookings that owe 120.00 and 80.00 give a base of
  // 20000, an adjustment of -15.00 gives -1500, and the total is 18500.
  const total = base + adjusted;
  if (total <= 0) throw badRequest('The total of a payout must be above 0.');
  const shown = readCents(fields.total_payout);
  // A caller that sends no total skips this comparison. With one, a difference of a single cent
  // refuses the payout before anything is written for the run.
  if (shown !== null && shown !== total)
    throw new Refusal(
      409,
      `The total is now ${formatMoney(total)}, since a commission or a percent was changed meanwhile. Show the eligible bookings again.`,
    );
  const payment_method = readText(fields.payment_method);
  // The run is inserted ahead of its journal entry, because the entry's owner is made from the
  // run's id. Its transaction_id is filled in once the entry exists.
  const run = await insertRow<PayoutRun>(client, 'commission_payout_runs', companyId, {
    ...{ sales_rep_id: rep.id, period_start, period_end, payment_date, bank_account_id: bankId, payment_method },
    reference_number: readText(fields.reference_number),
    notes: readText(fields.notes),
    ...{ base_payout: centsToDecimal(base), adjustments_total: centsToDecimal(adjusted) },
    total_payout: centsToDecimal(total),
  });
  // These are the amounts held for the bookings as payable, by account. The entry below reverses
  // each, and the expense line takes up what they differ from the base. If -19000 is held for a
  // base of 20000, payable gets 19000 and expense 1000. With an adjustment of -1500 and -18500 on
  // the bank, the lines add up to 0.
  const owed = await readHeld(client, accounts, ids, 'payable');
  const summary = `Agent ${rep.name} paid ${formatMoney(total)} for ${countOf(ids.length, 'booking')}`;
  const change = { type: payoutOwner(run.id).type, ids: [run.id], action: 'create', summary };
  return auditPostings(client, companyId, actor, change, async () => {
    const posted = await postEntry(client, {
      companyId,
      userId,
      header: {
        ...{ transaction_date: payment_date, description: `Commissions of ${rep.name}`, owner: payoutOwner(run.id) },
        ...(rep.vendor_id !== null && { entity_type: 'vendor', entity_id: rep.vendor_id }),
        reference_number: run.reference_number?.slice(0, 100),
        // Only such entries use up a number of the checkbook.
        transaction_type: isCheck(run) ? 'Check' : 'Commission Payout',
      },
      lines: [
        ...owed.map(({ account_id, cents }) => lineOf(account_id, -cents, memos.payable)),
        lineOf(accounts.expense, base + sumOf(owed), memos.expense),
        ...adjustments.map(({ description, cents, expense_account_id: id }) =>
          lineOf(id ?? adjustmentsId, cents, description),
        ),
        lineOf(bankId, -total, ''),
      ],
    });
    // The entry is tagged with the agent alone: it pays a whole run, which may hold bookings of
    // several suppliers.
    await tagEntries(client, companyId, [{ transaction_id: posted.id, sales_rep_id: rep.id, supplier_value_id: null }]);
    await client.query('UPDATE commission_payout_runs SET transaction_id = $2 WHERE id = $1', [run.id, posted.id]);
    // The arrays are unnested side by side, so their positions must match. `place` keeps the rows
    // in the order in which the adjustments were given. Without adjustments the arrays are empty
    // and nothing is inserted.
    await client.query(
      `INSERT INTO commission_payout_run_adjustments (run_id, description, amount, expense_account_id)
       SELECT $1, description, amount, account_id
       FROM unnest($2::text[], $3::numeric[], $4::integer[]) WITH ORDINALITY AS given (description, amount, account_id, place)
       ORDER BY place`,
      [
        run.id,
        adjustments.map(({ description }) => description),
        adjustments.map(({ cents }) => centsToDecimal(cents)),
        adjustments.map(({ expense_account_id: id }) => id ?? adjustmentsId),
      ],
    );
    // The run's id on each booking is what takeBack later searches by to find the bookings it has
    // to return.
    await client.query(
      `UPDATE travel_bookings SET status = 'paid', commission_payout_run_id = $2, commission_paid_date = $3,
         books_differ = FALSE, updated_at = now()
       WHERE id = ANY ($1)`,
      [ids, run.id, payment_date],
    );
    const { reopenedYears } = posted;
    return {
      id: run.id,
      run_id: run.id,
      total_payout: centsToDecimal(total),
      booking_count: ids.length,
      reopenedYears,
    };
  });
}

/**
 * The whole text has to be the word, in upper or lower case: "CHECK" counts, "Check 12" doesn't. A
 * method of null counts as no check.
 */
const isCheck = ({ payment_method }: Pick<PayoutRun, 'payment_method'>) => /^check$/i.test(payment_method ?? '');

interface Agent {
  id: number;
  name: string;
  vendor_id: number | null;
}

/**
 * The key lock keeps the agent from being deleted until the transaction ends, yet lets others
 * change its name. An id that can't be read becomes null, matches no row and is answered as not
 * found.
 */
async function requireAgent(client: Runner, companyId: number, given: unknown): Promise<Agent> {
  const { rows } = await client.query<Agent>(
    'SELECT id, name, vendor_id FROM sales_reps WHERE id = $1 AND company_id = $2 FOR KEY SHARE',
    [readId(given), companyId],
  );
  if (!rows[0]) throw notFound('Sales rep not found');
  return rows[0];
}

function readAdjustments(given: unknown): Adjustment[] {
  if (!Array.isArray(given)) return [];
  return given.map(fieldsOf).flatMap(({ description: text, amount, expense_account_id: accountId }) => {
    const cents = readCents(amount);
    // An amount of 0 is dropped before the description is looked at, so such a line needs no text.
    // An amount that can't be read is refused instead of being dropped.
    if (cents === 0) return [];
    const description = readText(text);
    if (cents === null) throw badRequest('Enter the amount of each adjustment');
    if (description === null) throw badRequest('Say what each adjustment is for');
    // No account at all gives null and so the common account. An account that was given but can't
    // be read becomes 0, so that requireExpenseAccounts still checks it and it isn't quietly
    // charged to the common one.
    return [{ description, cents, expense_account_id: accountId ? (readId(accountId) ?? 0) : null }];
  });
}

async function requireExpenseAccounts(
  client: Runner,
  companyId: number,
  adjustments: readonly Adjustment[],
): Promise<void> {
  // The query finds an account once however often it is named, so the ids are counted without
  // repeats: accounts 5, 5 and 7 make a set of 2, which 2 rows satisfy.
  const ids = new Set(adjustments.map(({ expense_account_id: id }) => id).filter((id) => id !== null));
  const { rowCount } = await client.query(
    `SELECT FROM accounts WHERE company_id = $1 AND id = ANY ($2)
       AND (account_type IN ('Expense', 'Other Expense') OR lower(account_name) = 'commission adjustments')`,
    [companyId, [...ids]],
  );
  // Fewer rows than ids means that an account doesn't exist, belongs to another company or is of
  // another type. An account named "commission adjustments" passes whatever its type.
  if (rowCount < ids.size) throw badRequest('Adjustments are charged to expense accounts.');
}

/** Locks the chosen bookings, so that no other run takes them too, and answers what the agent gets for each. */
async function takeBookings(
  client: Transaction,
  companyId: number,
  repId: number,
  [start, end]: [string | null, string | null],
  given: unknown,
) {
  // Repeated ids are merged, since the lengths are compared below. An id that can't be read stays
  // in the list as 0, so it makes the run fail instead of being left out unnoticed.
  const ids = Array.isArray(given) ? [...new Set(given.map((id) => readId(id) ?? 0))] : [];
  if (ids.length === 0) throw badRequest('Pick at least one booking to pay');
  // Locking in the order of the ids keeps two runs with bookings in common from waiting for each
  // other in a circle. The rows are not filtered by status here, so that the refusal below can
  // name a booking that exists but can't be paid.
  const { rows: chosen } = await client.query<{ id: number; name: string }>(
    `SELECT id, COALESCE(booking_reference, '#' || id) AS name FROM travel_bookings
     WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR NO KEY UPDATE`,
    [companyId, ids],
  );
  const eligible = await selectEligibleBookings(client, companyId, repId, start, end);
  // It is all or nothing: if bookings 3, 4 and 5 are asked for and 4 is no longer eligible, 2 of 3
  // are left and the whole run is refused, naming the first one missing.
  const wanted = eligible.filter(({ id }) => ids.includes(id));
  if (wanted.length === ids.length) return wanted;
  const missing = ids.find((id) => !wanted.some((booking) => booking.id === id))!;
  const name = chosen.find(({ id }) => id === missing)?.name;
  throw new Refusal(
    409,
    name
      ? `Booking ${name} can't be paid any more: it was changed or paid meanwhile. Show the eligible bookings again.`
      : 'One of these bookings was deleted meanwhile. Show the eligible bookings again.',
  );
}

/**
 * What was undone. transactionId is null and lines is 0 for a run without an entry, such as one
 * that was voided before. The lines are counted before the entry is deleted.
 */
export interface TakenBack {
  transactionId: number | null;
  lines: number;
  bookings: number;
  reopenedYears: ReopenedYear[];
}

/** Takes the payment back and keeps the run on record. Its check was written, so the number stays used. */
export function voidPayout(client: Transaction, author: Author, runId: number): Promise<TakenBack> {
  return takeBack(client, author, runId, {
    action: 'payout_voided',
    refused: 'Cannot void this payout run',
    summarize: (run, lines, count) =>
      `Voided payout run ${run.id} (tx ${run.transaction_id}, ${lines} JE lines deleted, ${count} booking(s) returned to eligible)`,
    async finish(run) {
      // takeBack has deleted the entry by the time this runs, so the number has to be kept apart
      // from it, and the run's transaction_id is cleared.
      if (isCheck(run)) await keepCheckNumber(client, run.bank_account_id, run.reference_number);
      await client.query(
        `UPDATE commission_payout_runs
         SET status = 'voided', voided_at = now(), voided_by_user_id = $2, transaction_id = NULL WHERE id = $1`,
        [runId, author.userId],
      );
    },
  });
}

/** Takes the payment back and leaves no record of the run: its check was never written, so its number is free again. */
export function deletePayout(client: Transaction, author: Author, runId: number): Promise<TakenBack> {
  return takeBack(client, author, runId, {
    action: 'payout_deleted',
    refused: 'Cannot delete this payout run',
    summarize: (run, _lines, count) =>
      `HARD DELETED payout run ${run.id} ($${run.total_payout}), reverted ${count} booking(s)`,
    async finish(run) {
      // It is voidPayout that keeps a number apart from the entry, so only a voided run can have
      // one to give back here.
      if (run.status === 'voided') await freeCheckNumber(client, run.bank_account_id, run.reference_number);
      await client.query('DELETE FROM commission_payout_runs WHERE id = $1', [runId]);
    },
  });
}

/**
 * The points in which voiding and deleting differ. `summarize` is called before anything changes,
 * `finish` after the entry is gone but before the bookings are posted again.
 */
interface TakingBack {
  action: 'payout_voided' | 'payout_deleted';
  refused: string;
  summarize(run: PayoutRun, lines: number, bookings: number): string;
  finish(run: PayoutRun): Promise<void>;
}

/**
 * Both ways of undoing a run go through here: lock, check, free the bookings, delete the entry,
 * let `finish` deal with the run's own row, then post the bookings anew. The refusals made here
 * come before the first change.
 */
async function takeBack(
  client: Transaction,
  author: Author,
  runId: number,
  { action, refused, summarize, finish }: TakingBack,
): Promise<TakenBack> {
  const { companyId, actor } = author;
  // Bookings before their run, as whoever deletes a booking locks them.
  const { rows: bookings } = await client.query<{ id: number }>(
    `SELECT id FROM travel_bookings WHERE company_id = $1 AND commission_payout_run_id = $2 ORDER BY id FOR NO KEY UPDATE`,
    [companyId, runId],
  );
  const { rows } = await client.query<PayoutRun>(
    'SELECT * FROM commission_payout_runs WHERE id = $1 AND company_id = $2 FOR UPDATE',
    [runId, companyId],
  );
  const [run] = rows;
  if (!run) throw notFound('Payout run not found');
  // Only a second voiding is refused. Deleting a voided run goes on, with no bookings and no entry
  // left to handle.
  if (action === 'payout_voided' && run.status === 'voided') throw badRequest('Already voided');
  const ids = bookings.map(({ id }) => id);
  const entryId = run.transaction_id;
  // This has to be counted while the entry still exists. A null id equals nothing in SQL, so a run
  // without an entry counts 0 lines.
  const { rowCount: lines } = await client.query('SELECT FROM transaction_entries WHERE transaction_id = $1', [
    entryId,
  ]);
  if (entryId !== null) await refuseIfReconciled(client, companyId, entryId, refused);
  const owner = payoutOwner(runId);
  const change = { type: owner.type, ids: [runId], action, summary: summarize(run, lines, ids.length) };
  const reopenedYears = await auditPostings(client, companyId, actor, change, async () => {
    // The links are cleared before `finish`, so that the bookings no longer point to the run when
    // deletePayout removes its row.
    await client.query(
      `UPDATE travel_bookings SET status = 'commission_received', commission_payout_run_id = NULL,
         commission_paid_date = NULL, updated_at = now()
       WHERE id = ANY ($1)`,
      [ids],
    );
    const years = entryId === null ? [] : await deleteTransaction(entryId, companyId, { owner, client });
    await finish(run);
    // The bookings are posted last, when they no longer count as paid and the payment's entry is
    // gone. Fiscal years reopened by either step are reported together.
    return [...years, ...(await postBookings(client, author, ids)).reopenedYears];
  });
  return { transactionId: entryId, lines, bookings: ids.length, reopenedYears };
}
