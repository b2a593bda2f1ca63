// Revenue contracts: what customers have agreed to pay for, and the schedule by which it becomes revenue.

import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { insertRow, requireOwn } from '../../../frame/server/rows.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import {
  type ContractDetail,
  type ContractMethod,
  contractMethods,
  frequencies,
  type ListedContract,
  type Milestone,
  type ObligationMethod,
  type RecognitionEntry,
  type ScheduledEntry,
} from '../../common/revenue/contracts.ts';
import {
  type ContractRow,
  checkTerm,
  hasEnded,
  holdContract,
  isLiveSql,
  noContract,
  numberEntries,
  planContract,
  reopenContract,
} from './planning.ts';
import { postHeldContract } from './posting.ts';

/**
 * Shared by the list and the single read, so both give the same fields. The aliases here must
 * match those in contractTables.
 */
const contractColumns = `contract.*, customer_name,
  deferred.account_name AS deferred_account_name, revenue.account_name AS revenue_account_name`;
/**
 * Customer and accounts are optional on a contract. The left joins keep a contract that lacks
 * them, with null for the names.
 */
const contractTables = `revenue_contracts contract
  LEFT JOIN customers customer ON customer.id = contract.customer_id
  LEFT JOIN accounts deferred ON deferred.id = contract.deferred_revenue_account_id
  LEFT JOIN accounts revenue ON revenue.id = contract.revenue_account_id`;

/**
 * No status, an empty one and "all" each become null, which switches the filter off. The cast to
 * text tells the database the type of a parameter that is also compared with null. The id settles
 * the order of contracts created at the same moment.
 */
export async function listContracts(client: Runner, companyId: number, status?: string): Promise<ListedContract[]> {
  const { rows } = await client.query<ListedContract>(
    `SELECT ${contractColumns} FROM ${contractTables}
     WHERE contract.company_id = $1 AND ($2::text IS NULL OR contract.status = $2)
     ORDER BY contract.created_at DESC, contract.id DESC`,
    [companyId, !status || status === 'all' ? null : status],
  );
  return rows;
}

/** The contract of the path; whatever isn't the company's is missing. */
export async function _getOwnedContractOrFail(client: Runner, id: number, companyId: number): Promise<ListedContract> {
  const { rows } = await client.query<ListedContract>(
    `SELECT ${contractColumns} FROM ${contractTables} WHERE contract.id = $1 AND contract.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound(noContract);
  return rows[0];
}

/**
 * The ownership check has to come first: the queries after it select by contract id alone and rely
 * on it to keep other companies out.
 */
export async function readContract(client: Runner, companyId: number, id: number): Promise<ContractDetail> {
  const contract = await _getOwnedContractOrFail(client, id, companyId);
  const { rows: entries } = await client.query<RecognitionEntry>(
    'SELECT * FROM revenue_recognition_entries WHERE contract_id = $1 ORDER BY period_number, id',
    [id],
  );
  const { rows: milestones } = await client.query<Milestone>(
    'SELECT * FROM revenue_milestones WHERE contract_id = $1 ORDER BY display_order, target_date, id',
    [id],
  );
  // The proposed price is the contract value plus the constrained amounts of its variable
  // consideration. With no such rows the sum would be null, so it falls back to 0 and the proposal
  // equals the contract value.
  const { rows } = await client.query<{ proposed_price: string }>(
    `SELECT contract_value + (
       SELECT COALESCE(sum(constraint_amount), 0) FROM variable_consideration WHERE contract_id = contract.id
     ) AS proposed_price FROM revenue_contracts contract WHERE id = $1`,
    [id],
  );
  return { ...contract, entries, milestones, proposed_price: rows[0]!.proposed_price };
}

/**
 * Checks the company inside the query, so another company's contract gives an empty list and not a
 * refusal. The left join keeps entries that have no journal entry yet, with a null reference.
 */
export async function readSchedule(client: Runner, companyId: number, id: number): Promise<ScheduledEntry[]> {
  const { rows } = await client.query<ScheduledEntry>(
    `SELECT entry.*, posting.reference_number AS journal_ref
     FROM revenue_recognition_entries entry LEFT JOIN transactions posting ON posting.id = entry.transaction_id
     WHERE entry.contract_id = $1 AND entry.company_id = $2 ORDER BY period_number, entry.id`,
    [id, companyId],
  );
  return rows;
}

/** The contract, its own obligation with the whole price, and the schedule. */
export function createContract(author: Author, body: unknown): Promise<ContractRow> {
  const { companyId, actor } = author;
  return saveOnce(companyId, body, async (client) => {
    // The body is read and checked in full before the first write, so a refused contract leaves
    // nothing behind.
    const { columns, milestones } = readNewContract(fieldsOf(body));
    // The ids come from the request and could point at another company's rows, so they are checked
    // before the contract takes them up.
    await requireOwn(client, companyId, {
      customers: [columns.customer_id],
      accounts: [columns.deferred_revenue_account_id, columns.revenue_account_id],
    });
    const contract = await insertContract(
      client,
      companyId,
      columns,
      ownMethods[columns.recognition_method],
      milestones,
    );
    const summary = `Revenue contract created: ${contract.contract_name}`;
    auditChange(client, companyId, actor, 'revenue_contract', contract.id, 'create', summary);
    return contract;
  });
}

/** How the contract's own obligation is recognized. */
const ownMethods: Record<ContractMethod, ObligationMethod> = {
  straight_line: 'ratable',
  milestone: 'milestone',
  percentage_of_completion: 'percent_complete',
  usage_based: 'usage_based',
};

/**
 * The keys are column names, as insertContract hands them to the insert unchanged. The value is
 * decimal text and not cents. From a request, the end date can be null only for a contract by
 * milestones.
 */
export interface NewContract {
  contract_name: string;
  description: string | null;
  customer_id: number | null;
  contract_value: string;
  recognition_method: ContractMethod;
  frequency: string;
  start_date: string;
  end_date: string | null;
  deferred_revenue_account_id: number | null;
  revenue_account_id: number | null;
}

/**
 * The amount is in whole cents until it is stored, so that sums compare exactly. The target date
 * is only kept for information: an entry becomes due by completion.
 */
interface NewMilestone {
  name: string;
  cents: number;
  targetDate: string | null;
}

export async function insertContract(
  client: Transaction,
  companyId: number,
  columns: NewContract,
  method: ObligationMethod,
  milestones: readonly NewMilestone[] = [],
  obligation: Record<string, unknown> = {},
): Promise<ContractRow> {
  // The order is fixed by the references: the obligation needs the contract's id, and the
  // milestones need both. All of it runs in the caller's transaction, so a contract never stands
  // without its own obligation.
  const contract = await insertRow<ContractRow>(client, 'revenue_contracts', companyId, { ...columns });
  // holds_rest marks the obligation that keeps what others leave of the price; at first that is
  // the whole value. The caller's fields are spread last and so override the defaults above them.
  const own = await insertRow<{ id: number }>(client, 'performance_obligations', companyId, {
    contract_id: contract.id,
    holds_rest: true,
    name: contract.contract_name,
    allocated_amount: contract.contract_value,
    recognition_method: method,
    start_date: contract.start_date,
    end_date: contract.end_date,
    ...obligation,
  });
  // The three arrays run in parallel and become one row per milestone. Positions count from 1, so
  // the display order starts at 0. Empty arrays insert nothing, which is why contracts without
  // milestones need no branch.
  await client.query(
    `INSERT INTO revenue_milestones (contract_id, obligation_id, milestone_name, amount, target_date, display_order)
     SELECT $1, $2, name, amount, target_date, position - 1
     FROM unnest($3::text[], $4::numeric[], $5::date[]) WITH ORDINALITY AS milestone (name, amount, target_date, position)`,
    [
      contract.id,
      own.id,
      milestones.map(({ name }) => name),
      milestones.map(({ cents }) => centsToDecimal(cents)),
      milestones.map(({ targetDate }) => targetDate),
    ],
  );
  // Planning gets only ids and works from stored rows, so it must come after the obligation and
  // its milestones. The contract returned below was read before it; callers that need the plan
  // have to read again.
  await planContract(client, contract.id, [own.id]);
  return contract;
}

/**
 * Refuses at the first field that fails, so the order of the checks decides which message is given
 * when several are wrong.
 */
function readNewContract(fields: Record<string, unknown>): { columns: NewContract; milestones: NewMilestone[] } {
  const name = readText(fields.contract_name);
  if (!name) throw badRequest('A contract name is required');
  const method = contractMethods.find((each) => each === fields.recognition_method);
  if (!method) throw badRequest(`recognition_method must be one of: ${contractMethods.join(', ')}`);
  const valueCents = readAmount(fields.contract_value);
  if (valueCents === null) throw badRequest('A contract value above zero is required');
  if (!validateDate(fields.start_date, todayLocal())) throw badRequest('A valid start date is required');
  const [start, end] = [readDate(fields.start_date)!, readDate(fields.end_date)];
  // A contract by milestones may leave the end open, but only by leaving the field empty. An end
  // date that can't be read is refused there too, instead of being taken for an open end.
  if (end === null && (method !== 'milestone' || !isEmptyField(fields.end_date)))
    throw badRequest('A valid end date is required');
  checkTerm(start, end);
  // An unknown frequency falls back to monthly, while an unknown method was refused above.
  // Milestones sent along with another method are not read at all.
  return {
    columns: {
      contract_name: name,
      description: readText(fields.description),
      customer_id: readReference(fields.customer_id),
      contract_value: centsToDecimal(valueCents),
      recognition_method: method,
      frequency: frequencies.find((each) => each === fields.frequency) ?? 'monthly',
      start_date: start,
      end_date: end,
      deferred_revenue_account_id: readReference(fields.deferred_revenue_account_id),
      revenue_account_id: readReference(fields.revenue_account_id),
    },
    milestones: method === 'milestone' ? readMilestones(fields.milestones, valueCents) : [],
  };
}

/** Each is compared with all others, while everybody else waits. */
const mostMilestones = 1000;

/** Names lead from a completed milestone to its entry, so no two are the same. */
function readMilestones(value: unknown, valueCents: number): NewMilestone[] {
  // Anything but a list counts as no milestones and ends in the refusal for an empty list below.
  const given = Array.isArray(value) ? value : [];
  // Comes before the search for equal names, whose work grows with the square of the number of
  // milestones.
  if (given.length > mostMilestones) throw badRequest(`A contract can have at most ${mostMilestones} milestones`);
  const milestones = given.map((each) => {
    const { name, amount, target_date } = fieldsOf(each);
    const [text, cents] = [readText(name), readAmount(amount)];
    if (!text || cents === null) throw badRequest('Each milestone needs a name and an amount above zero');
    return { name: text, cents, targetDate: readDate(target_date) };
  });
  if (milestones.length === 0) throw badRequest('A contract by milestones needs at least one milestone');
  // Looks up the first milestone of the same name. If that lies before the current one, the name
  // is repeated: in Design, Build, Design the third finds index 0, which is less than 2.
  const twice = milestones.find(({ name }, index) => milestones.findIndex((each) => each.name === name) < index);
  if (twice) throw badRequest(`Two milestones are called "${twice.name}"`);
  // Whole cents, so no rounding can upset the comparison. Milestones of 400 and 600 make 100,000
  // cents and match a contract value of 1000 exactly.
  const sumCents = milestones.reduce((sum, { cents }) => sum + cents, 0);
  if (sumCents === valueCents) return milestones;
  throw badRequest(
    `The milestones come to ${formatMoney(sumCents)}, but the contract value is ${formatMoney(valueCents)}`,
  );
}

/** What is agreed changes by modifications alone. */
export function changeContract({ companyId, actor }: Author, id: number, body: unknown): Promise<ContractRow> {
  // Only these fields are taken from the body. A price or a date sent along has no effect and
  // raises no error.
  const { contract_name, description, status, updated_at } = fieldsOf(body);
  return transaction(async (client) => {
    await holdContract(client, companyId, id, updated_at);
    // A null parameter keeps the stored value, so a request may send just the fields it changes.
    // An empty description is text and not null, so it does clear the old one.
    const { rows } = await client.query<ContractRow>(
      `UPDATE revenue_contracts SET contract_name = COALESCE($2, contract_name), description = COALESCE($3, description),
         status = COALESCE($4, status), updated_at = now()
       WHERE id = $1 RETURNING *`,
      [id, readText(contract_name), typeof description === 'string' ? description.trim() : null, readText(status)],
    );
    const summary = `Revenue contract changed: ${rows[0]!.contract_name}, ${rows[0]!.status}`;
    auditChange(client, companyId, actor, 'revenue_contract', id, 'update', summary);
    return rows[0]!;
  });
}

export function deleteContract({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    const contract = await holdContract(client, companyId, id);
    // Looked up while the contract is held, so no posting can slip in between this check and the
    // deletion.
    if (contract.periods_recognized > 0)
      throw badRequest('Cannot delete contract with recognized entries. Set status to completed instead.');
    await client.query('DELETE FROM revenue_contracts WHERE id = $1', [id]);
    const summary = `Revenue contract deleted: ${contract.contract_name}`;
    auditChange(client, companyId, actor, 'revenue_contract', id, 'delete', summary);
  });
}

/** Its entry is due from the day of the completion. */
export async function completeMilestone(companyId: number, id: number, completedDate: unknown): Promise<void> {
  // An empty field means today. One that is filled in but can't be read is refused, and doesn't
  // quietly become today.
  const date = isEmptyField(completedDate) ? todayLocal() : readDate(completedDate);
  if (date === null) throw badRequest('completed_date is no valid date');
  // A plain transaction is enough, because completing only sets dates. The journal is written
  // later, when the entry is posted.
  await transaction(async (client) => {
    const { contract } = await holdMilestone(client, companyId, id);
    // Marks the milestone and dates its entry in one statement. The entry is found by obligation
    // and by name, as its notes hold the milestone's name. Only a pending one moves, so completing
    // again with another day shifts an unposted entry and leaves recognized revenue alone.
    await client.query(
      `WITH completed AS (
         UPDATE revenue_milestones SET is_completed = TRUE, completed_date = $2 WHERE id = $1
         RETURNING obligation_id, milestone_name
       )
       UPDATE revenue_recognition_entries entry SET period_end = $2 FROM completed
       WHERE entry.obligation_id = completed.obligation_id AND notes = milestone_name AND status = 'pending'`,
      [id, date],
    );
    // A new date changes an entry's place in the schedule, and readers sort by period number, so
    // the numbers are set again.
    await numberEntries(client, contract.id);
  });
}

/** For one that was completed by mistake. Its revenue is taken back from the days that got it, and waits for it again. */
export async function reopenMilestone(author: Author, id: number): Promise<void> {
  const { companyId, actor } = author;
  // Unlike completion, this may post a correction, so it runs in a journal transaction. A refusal
  // on the way also undoes the changes made to the milestone.
  await journalTransaction(async (client) => {
    const { contract, milestone } = await holdMilestone(client, companyId, id);
    const name = milestone.milestone_name;
    if (!milestone.is_completed) throw badRequest(`"${name}" is not completed`);
    // The obligation must be live and still recognized by milestones. If it was cancelled or
    // changed to another method, taking the milestone back would set up an entry that nothing ever
    // makes due.
    const { rowCount } = await client.query(
      `SELECT FROM performance_obligations obligation
       WHERE id = $1 AND recognition_method = 'milestone' AND ${isLiveSql()}`,
      [milestone.obligation_id],
    );
    if (rowCount === 0) throw badRequest(`The revenue of "${name}" depends on no milestone any more`);
    // If the entry is still pending, losing its date is all that is needed. If it has been
    // recognized, no entry matches here and takeBackMilestone does the rest.
    await client.query(
      `WITH reopened AS (
         UPDATE revenue_milestones SET is_completed = FALSE, completed_date = NULL WHERE id = $1
         RETURNING obligation_id, milestone_name
       )
       UPDATE revenue_recognition_entries entry SET period_end = NULL FROM reopened
       WHERE entry.obligation_id = reopened.obligation_id AND notes = milestone_name AND status = 'pending'`,
      [id],
    );
    await numberEntries(client, contract.id);
    // Posts at once, but only if something was taken back, so that the books and the contract
    // change together. The corrections carry past dates and are therefore due by today.
    if (await takeBackMilestone(client, contract, milestone))
      await postHeldContract(client, author, contract.id, todayLocal());
    const summary = `Milestone of ${contract.contract_name} opened again: ${name}`;
    auditChange(client, companyId, actor, 'revenue_contract', contract.id, 'update', summary);
  });
}

/** False where it has brought none. */
async function takeBackMilestone(client: Transaction, contract: ContractRow, milestone: Milestone): Promise<boolean> {
  // Adds a negative entry for each day that had revenue of the milestone, and one undated pending
  // entry for the total. With 500 recognized on 2026-03-10, that is -500 on that day and 500
  // waiting under the milestone's name. If other milestones have brought revenue too, a day gives
  // back at most its net amount: 500 with a correction of -50 gives back 450, and never less than
  // zero.
  const { obligation_id, milestone_name: name } = milestone;
  // Names of the milestones whose planned revenue has been recognized. The list answers two
  // questions: whether this milestone has brought any, and whether it is the only one, in which
  // case the nameless corrections go with it.
  const { rows } = await client.query<{ name: string }>(
    `SELECT DISTINCT notes AS name FROM revenue_recognition_entries
     WHERE obligation_id = $1 AND status = 'recognized' AND is_planned AND notes IS NOT NULL`,
    [obligation_id],
  );
  if (!rows.some((recognized) => recognized.name === name)) return false;
  // Asked before any entry is added, because the answer has to describe the contract as it was. It
  // is used again at the end.
  const hadEnded = await hasEnded(client, contract.id);
  // A contract that has ended may pass, since it is reopened below. With another status, such as
  // paused, the correction couldn't be posted, so the whole request is refused.
  if (contract.status !== 'active' && !hadEnded)
    throw badRequest(`The contract is ${contract.status}, so no revenue can be taken back. Set it to active first.`);
  // Corrections of the price have no name. They belong to the milestone if it is the only one that has brought revenue.
  await client.query(
    `WITH earned AS (
       SELECT period_end, sum(recognition_amount) AS amount,
         COALESCE(sum(recognition_amount) FILTER (WHERE is_planned AND notes = $4), 0) AS own
       FROM revenue_recognition_entries
       WHERE obligation_id = $3 AND (status = 'recognized' OR status = 'pending' AND notes IS NULL)
       GROUP BY period_end
     ), part AS (
       SELECT period_end, CASE WHEN $5 THEN amount ELSE GREATEST(LEAST(amount, own), 0) END AS amount FROM earned
     )
     INSERT INTO revenue_recognition_entries
       (company_id, contract_id, obligation_id, period_number, period_end, recognition_amount, notes, is_planned)
     SELECT $1::integer, $2::integer, $3::integer, 0, period_end, -amount, NULL, FALSE FROM part WHERE amount <> 0
     UNION ALL SELECT $1, $2, $3, 0, NULL, sum(amount), $4, TRUE FROM part HAVING sum(amount) <> 0`,
    [contract.company_id, contract.id, obligation_id, name, rows.length === 1],
  );
  // No later plan may replace them, or take the milestone for one that has had its turn.
  await client.query(
    `UPDATE revenue_recognition_entries SET is_planned = FALSE
     WHERE obligation_id = $1 AND (status = 'recognized' AND notes = $2 OR status <> 'cancelled' AND notes IS NULL)`,
    [obligation_id, name],
  );
  // The new entries were inserted with number 0 and get their real places here.
  await numberEntries(client, contract.id);
  // Only a contract that had ended needs this. An active one goes on as it is, and the amount
  // waiting again is what makes the ended one unfinished.
  if (hadEnded) await reopenContract(client, contract.id);
  return true;
}

/** With its contract, whose entries nobody else changes or posts meanwhile. */
async function holdMilestone(client: Transaction, companyId: number, id: number) {
  // This first look only finds which contract to hold, and checks the company through it, as a
  // milestone is reached here by its own id alone.
  const { rows: found } = await client.query<{ contract_id: number }>(
    `SELECT contract_id FROM revenue_milestones milestone
     JOIN revenue_contracts contract ON contract.id = contract_id WHERE milestone.id = $1 AND company_id = $2`,
    [id, companyId],
  );
  if (!found[0]) throw notFound('Milestone not found');
  const contract = await holdContract(client, companyId, found[0].contract_id);
  // Read again once the contract is held. Another request may have completed, reopened or removed
  // the milestone while this one waited, so the first look can't be relied on.
  const { rows } = await client.query<Milestone>('SELECT * FROM revenue_milestones WHERE id = $1', [id]);
  if (!rows[0]) throw notFound('Milestone not found');
  return { contract, milestone: rows[0] };
}
