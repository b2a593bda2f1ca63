// Changes of signed contracts: proposed with a picture of the contract and a recommended treatment, approved, then applied once.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow, updateRow } from '../../../frame/server/rows.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { ContractMethod, Obligation, ObligationMethod } from '../../common/revenue/contracts.ts';
import {
  type ContractSnapshot,
  type ListedModification,
  type Modification,
  type ModificationType,
  modificationTypes,
  type Recommendation,
  type Treatment,
  treatments,
} from '../../common/revenue/modifications.ts';
import { insertContract } from './contracts.ts';
import { holdObligation, insertObligation } from './obligations.ts';
import {
  type ContractRow,
  cancelPending,
  changePrice,
  checkTerm,
  dropUnrecognized,
  holdContract,
  isLiveSql,
  numberEntries,
  planContract,
  priceSql,
} from './planning.ts';
import { postHeldContract } from './posting.ts';

/**
 * The users are joined loosely, so a modification that nobody has approved yet is listed as well,
 * with approved_by_name null. Of several on one day the latest entered comes first.
 */
export async function listModifications(client: Runner, contractId: number): Promise<ListedModification[]> {
  const { rows } = await client.query<ListedModification>(
    `SELECT modification.*, author.username AS created_by_name, approver.username AS approved_by_name
     FROM contract_modifications modification
       LEFT JOIN users author ON author.id = created_by LEFT JOIN users approver ON approver.id = approved_by
     WHERE contract_id = $1 ORDER BY modification_date DESC, modification.id DESC`,
    [contractId],
  );
  return rows;
}

/** Changes nothing of the contract yet. */
export function proposeModification(
  { companyId, userId }: Author,
  contractId: number,
  body: unknown,
): Promise<Modification & { recommendation: Recommendation }> {
  const fields = fieldsOf(body);
  // Type, treatment and date are checked before saveOnce is called, so a malformed proposal gets
  // no further.
  const { type, date } = readProposal(fields);
  // Kept as proposed and hardly checked here. The appliers read these fields and refuse what is
  // missing or wrong when the modification is applied.
  const params = fieldsOf(fields.params);
  return saveOnce(companyId, { ...fields, contractId }, async (client) => {
    await holdContract(client, companyId, contractId);
    // Taken after holdContract and used twice: the recommendation rests on the same state that is
    // stored as before_snapshot.
    const snapshot = await _snapshotContract(client, contractId);
    const recommendation = _recommendTreatment(type, params, snapshot, date);
    const { treatment, reasoning } = recommendation;
    const usual = `${modificationTypes[type]}: recommended ${treatment.replace('_', ' ')}`;
    // The treatment chosen and the one recommended are stored side by side, so a deviation stays
    // visible. applyModification later works from proposed_params in after_snapshot and adds
    // applied_at to it, which marks the modification as done.
    const modification = await insertRow<Modification>(client, 'contract_modifications', companyId, {
      contract_id: contractId,
      modification_date: date,
      modification_type: type,
      treatment: readTreatment(fields.treatment) ?? treatment,
      recommended_treatment: treatment,
      before_snapshot: JSON.stringify(snapshot),
      after_snapshot: JSON.stringify({
        proposed_params: params,
        recommended_treatment: treatment,
        recommendation_reasoning: reasoning,
      }),
      description: readText(fields.description) ?? usual,
      created_by: userId,
    });
    return { ...modification, recommendation };
  });
}

function readProposal(fields: Record<string, unknown>): { type: ModificationType; date: string } {
  if (isEmptyField(fields.modification_type)) throw badRequest('modification_type is required');
  const types = Object.keys(modificationTypes) as ModificationType[];
  const type = types.find((each) => each === fields.modification_type);
  if (!type) throw badRequest(`modification_type must be one of: ${types.join(', ')}`);
  // Called just for its refusal. The value is read again when the row is built.
  readTreatment(fields.treatment);
  // An empty date means today, while one that cannot be read is refused and not replaced.
  const date = isEmptyField(fields.modification_date) ? todayLocal() : readDate(fields.modification_date);
  if (date === null) throw badRequest('modification_date is no valid date');
  return { type, date };
}

/**
 * Null means that no choice was made. A proposal then takes the recommended treatment, while
 * changeModification refuses it.
 */
function readTreatment(value: unknown): Treatment | null {
  if (isEmptyField(value)) return null;
  const treatment = treatments.find((each) => each === value);
  if (!treatment) throw badRequest(`treatment must be one of: ${treatments.join(', ')}`);
  return treatment;
}

/** The contract as it stands. */
export async function _snapshotContract(client: Runner, contractId: number): Promise<ContractSnapshot> {
  const { rows } = await client.query<Omit<ContractSnapshot, 'obligations'>>(
    `SELECT contract_name, status, contract_value, ${priceSql()} AS transaction_price, recognized_amount, start_date, end_date
     FROM revenue_contracts contract WHERE id = $1`,
    [contractId],
  );
  // recognized_until is the last day up to which revenue of the obligation is recognized, or null
  // if there is none. _recommendTreatment compares it with the day of the change.
  const { rows: obligations } = await client.query<ContractSnapshot['obligations'][number]>(
    `SELECT id, name, recognition_method, allocated_amount, recognized_amount, start_date, end_date,
       COALESCE(status, 'active') AS status, (
         SELECT max(period_end) FROM revenue_recognition_entries
         WHERE obligation_id = obligation.id AND status = 'recognized'
       ) AS recognized_until
     FROM performance_obligations obligation WHERE contract_id = $1 ORDER BY display_order, id`,
    [contractId],
  );
  // For an unknown contract this would hold nothing but an empty list of obligations, so callers
  // must have found the contract before.
  return { ...rows[0]!, obligations };
}

/** By the guidance on modified contracts: it asks whether what is left is distinct from what was delivered. */
export function _recommendTreatment(
  type: ModificationType,
  params: Record<string, unknown>,
  snapshot: ContractSnapshot,
  date = todayLocal(),
): Recommendation {
  // Stays undefined if the params name no obligation of this contract. A reduction, price change
  // or extension then ends at the prospective answer at the bottom, and an unnamed obligation is
  // refused when the change is applied.
  const obligation = snapshot.obligations.find(({ id }) => id === readId(params.obligation_id));
  // The obligations that would end: all of them on a cancellation, the named one on a reduction,
  // otherwise none.
  const ended =
    type === 'cancel' ? snapshot.obligations : type === 'reduce_obligation' && obligation ? [obligation] : [];
  // This test comes before those by type, since revenue recognized too far must be taken back
  // whatever kind of obligation it is. Recognized until 31 March and ended on 15 March means
  // catching up; ended on 31 March itself it does not, as the last day still counts as earned.
  if (ended.some(({ recognized_until }) => recognized_until !== null && recognized_until > date))
    return {
      treatment: 'cumulative_catchup',
      reasoning: 'Revenue of the time after that day is recognized already. It was not earned, so it is taken back.',
    };
  if (type === 'cancel')
    return {
      treatment: 'prospective',
      reasoning: 'What was delivered stays revenue; nothing is left to be recognized.',
    };
  if (type === 'add_obligation') {
    const [price, alone] = [readCents(params.allocated_amount), readCents(params.ssp_amount)];
    // Both prices are compared in cents and must be equal: 500 against 500.00 makes a separate
    // contract, 500 against 600 does not. The test for null and zero keeps two missing or two zero
    // prices from passing as equal.
    if (price !== null && price > 0 && price === alone)
      return {
        treatment: 'separate_contract',
        reasoning: 'The addition is distinct and costs what it would cost alone, so it is a contract of its own.',
      };
    return {
      treatment: 'prospective',
      reasoning: 'The addition is distinct, but its price is not that at which it is sold alone.',
    };
  }
  // Obligations measured by progress or milestones are treated as one whole from the start. One
  // that is delivered at a point in time counts as delivered once anything of it is recognized.
  // The other methods fall through to the prospective answer.
  const isOneWhole = obligation && ['percent_complete', 'milestone'].includes(obligation.recognition_method);
  const isDelivered = obligation?.recognition_method === 'point_in_time' && toCents(obligation.recognized_amount) !== 0;
  if (isOneWhole || isDelivered)
    return {
      treatment: 'cumulative_catchup',
      reasoning: 'What is left is not distinct from what was delivered already, so revenue to date is corrected.',
    };
  return {
    treatment: 'prospective',
    reasoning: 'What is left is distinct from what was delivered already, so only revenue to come changes.',
  };
}

const applied = 'Modification has already been applied and is now immutable.';

export function changeModification(
  { companyId, userId }: Author,
  contractId: number,
  id: number,
  body: unknown,
): Promise<Modification> {
  // A field that is left out stays as it is, which is why the checks below ask for undefined and
  // not for empty. An empty treatment is refused, because a modification has to keep one.
  const { description, treatment, is_approved } = fieldsOf(body);
  return transaction(async (client) => {
    await holdContract(client, companyId, contractId);
    const modification = await readModification(client, contractId, id);
    // applied_at is the one sign that a modification is final. It is looked at after holdContract,
    // in the same transaction as the update.
    if (modification.after_snapshot.applied_at) throw badRequest(applied);
    const changes: Partial<Record<keyof Modification, unknown>> = {};
    if (description !== undefined) changes.description = readText(description);
    if (treatment !== undefined) {
      changes.treatment = readTreatment(treatment);
      if (changes.treatment === null) throw badRequest(`treatment must be one of: ${treatments.join(', ')}`);
    }
    // Approval, approver and time change together, so withdrawing an approval also clears who gave
    // it and when.
    if (is_approved !== undefined) {
      changes.is_approved = Boolean(is_approved);
      changes.approved_by = is_approved ? userId : null;
      changes.approved_at = is_approved ? new Date() : null;
    }
    if (Object.keys(changes).length === 0) throw badRequest('No fields to update');
    return (await updateRow<Modification>(client, 'contract_modifications', companyId, id, changes))!;
  });
}

export function deleteModification({ companyId }: Author, contractId: number, id: number): Promise<void> {
  return transaction(async (client) => {
    await holdContract(client, companyId, contractId);
    const modification = await readModification(client, contractId, id);
    if (modification.after_snapshot.applied_at)
      throw badRequest('Cannot delete an applied modification. Create a reversing modification instead.');
    await client.query('DELETE FROM contract_modifications WHERE id = $1', [id]);
  });
}

/**
 * The contract is part of the search, so an id from another contract is not found. The company is
 * not checked here; callers call holdContract first.
 */
async function readModification(client: Runner, contractId: number, id: number): Promise<Modification> {
  const { rows } = await client.query<Modification>(
    'SELECT * FROM contract_modifications WHERE id = $1 AND contract_id = $2',
    [id, contractId],
  );
  if (!rows[0]) throw notFound('Modification not found');
  return rows[0];
}

/** Answers what has changed, in sentences. */
export function applyModification(author: Author, contractId: number, id: number): Promise<string[]> {
  const { companyId, actor } = author;
  // Posting, changing the contract and marking the modification all run on this one client.
  // Several steps below throw after earlier ones have written, and rely on the transaction to undo
  // that.
  return journalTransaction(async (client) => {
    await holdContract(client, companyId, contractId);
    const modification = await readModification(client, contractId, id);
    if (modification.after_snapshot.applied_at) throw badRequest(applied);
    if (!modification.is_approved) throw badRequest('The modification must be approved before it is applied');
    const { modification_type: type, modification_date: date, treatment, after_snapshot } = modification;
    // Needed here because a proposal and a later change accept each treatment for each type.
    if (treatment === 'separate_contract' && type !== 'add_obligation')
      throw badRequest('Only an added obligation can become a separate contract. Choose another treatment.');
    // An ending cannot be applied ahead of its day. The other types may carry a later date. The
    // day itself also belongs to the old terms of an ending, whereas any other change takes effect
    // on its day, so there the old terms end the day before: a price change of 1 July first posts
    // up to 30 June.
    const isEnd = type === 'cancel' || type === 'reduce_obligation';
    if (isEnd && date > todayLocal())
      throw badRequest(`Until ${date} revenue is earned as planned, so apply this on that day or later.`);
    // What was due before that day is revenue by the old terms. People end something with its last day.
    await postHeldContract(client, author, contractId, isEnd ? date : addDays(date, -1));
    // Read a second time because the posting above may have changed the row, and the appliers must
    // work from its present state.
    const contract = await holdContract(client, companyId, contractId);
    const change = { client, author, contract, date, treatment, params: after_snapshot.proposed_params };
    // Has to stand between the posting and the applier: it records price and schedule with the old
    // terms fully posted and nothing changed yet.
    const terms_before = await readTerms(client, contractId);
    const changed = await appliers[type](change);
    // Catching up can leave a correction due on the day of the change. It is posted at once, this
    // time including that day.
    if (treatment === 'cumulative_catchup') await postHeldContract(client, author, contractId, date);
    // Written after the applier is through. The spread keeps the proposed params and the reasoning
    // beside the result, and applied_at bars a second application as well as changes and deletion.
    const after = { ...after_snapshot, applied_at: new Date().toISOString(), changed, terms_before };
    await updateRow(client, 'contract_modifications', companyId, id, { after_snapshot: JSON.stringify(after) });
    const summary = `Contract ${contract.contract_name} modified: ${changed.join('; ')}`;
    auditChange(client, companyId, actor, 'revenue_contract', contractId, 'update', summary);
    return changed;
  });
}

async function readTerms(client: Runner, contractId: number): Promise<Modification['after_snapshot']['terms_before']> {
  const { rows } = await client.query<{ price: string }>(
    `SELECT ${priceSql()} AS price FROM revenue_contracts contract WHERE id = $1`,
    [contractId],
  );
  // One sum for each day, over all obligations: entries of 100 and 50 on the same day give 150. An
  // entry counts on the day it was recognized, or at the end of its period if it has no such day.
  // Cancelled entries and those without a period end are left out.
  const { rows: schedule } = await client.query<{ date: string; amount: string }>(
    `SELECT COALESCE(recognized_date, period_end) AS date, sum(recognition_amount) AS amount
     FROM revenue_recognition_entries WHERE contract_id = $1 AND status <> 'cancelled' AND period_end IS NOT NULL
     GROUP BY 1 ORDER BY 1`,
    [contractId],
  );
  return { price: rows[0]!.price, schedule };
}

/**
 * What an applier works with. The contract is the row read after the old terms were posted; params
 * are still the raw fields of the proposal, so each applier reads and checks those it needs.
 */
interface Change {
  client: Transaction;
  author: Author;
  contract: ContractRow;
  date: string;
  treatment: Treatment;
  params: Record<string, unknown>;
}

/**
 * Each applier changes the contract and answers with sentences for the user and the audit entry.
 * The record is typed by ModificationType, so a new type does not compile until it has an applier.
 */
const appliers: Record<ModificationType, (change: Change) => Promise<string[]>> = {
  price_change: changeObligationPrice,
  extend_term: extendTerm,
  add_obligation: addObligation,
  reduce_obligation: async (change) => {
    const obligation = await holdNamed(change.client, change.contract, change.params);
    // Other obligations of the contract go on, and so does the contract itself.
    const droppedCents = await endObligations(change, [obligation.id]);
    return [`${obligation.name} ends with what is recognized; ${formatMoney(droppedCents)} are dropped`];
  },
  cancel: async (change) => {
    const { client, contract } = change;
    const { rows } = await client.query<{ id: number }>(
      `SELECT id FROM performance_obligations obligation WHERE contract_id = $1 AND ${isLiveSql()}`,
      [contract.id],
    );
    const droppedCents = await endObligations(
      change,
      rows.map((obligation) => obligation.id),
    );
    // Must follow endObligations. Taking revenue back posts entries, and those stay pending on a
    // contract that is not active.
    await client.query("UPDATE revenue_contracts SET status = 'cancelled', updated_at = now() WHERE id = $1", [
      contract.id,
    ]);
    // Read after the take-back, so recognized_amount is already the final one. With 1200 billed
    // and 500 recognized, 700 are unearned and the user is told to credit or refund them; with
    // 1500 recognized the result is -300 and nothing is said. The left join keeps a contract that
    // was never billed.
    const { rows: sums } = await client.query<{ unearned: string }>(
      `SELECT COALESCE(sum(amount), 0) - recognized_amount AS unearned
       FROM revenue_contracts contract LEFT JOIN contract_invoice_links ON contract_id = contract.id
       WHERE contract.id = $1 GROUP BY contract.id`,
      [contract.id],
    );
    const unearnedCents = toCents(sums[0]!.unearned)!;
    return [
      `The contract is cancelled; ${formatMoney(droppedCents)} are dropped`,
      ...(unearnedCents > 0
        ? [
            `${formatMoney(unearnedCents)} of what was billed is not earned: credit or refund it`,
            // Credit memos know nothing of contracts.
            'A credit memo lowers income: move what it leaves in deferred revenue to sales returns with a journal entry',
          ]
        : []),
    ];
  },
};

/** They keep what they have earned; catching up, that is without what was recognized for the time after that day. */
async function endObligations(change: Change, ids: readonly number[]): Promise<number> {
  const { client, contract, treatment } = change;
  // The take-back goes first, because what remains unrecognized is settled only after it.
  if (treatment === 'cumulative_catchup') await takeBackLater(change, ids);
  return dropUnrecognized(client, contract.id, ids);
}

/**
 * Each amount goes from the day that got it, so that later periods don't keep revenue which an earlier one lacks. Corrections
 * of it that are dated earlier go with it.
 */
async function takeBackLater({ client, author, contract, date }: Change, ids: readonly number[]): Promise<void> {
  // The posting further down runs until today. Planned entries of these obligations that are still
  // pending would otherwise be open to it too, though they are to be dropped.
  await cancelPending(client, ids);
  // With 100 recognized for each of January, February and March and an end on 31 January, this
  // adds -100 on the last day of February and of March. If corrections have pushed the sum up to
  // that day below zero, all days of the obligation are reversed: -50 in January and 100 in
  // February become +50 and -100, which leaves zero. Days whose sum is zero already need no entry.
  const { rows } = await client.query<{ id: number }>(
    `WITH recognized AS (
       SELECT *, sum(recognition_amount) FILTER (WHERE period_end <= $2) OVER (PARTITION BY obligation_id) AS earned
       FROM revenue_recognition_entries WHERE obligation_id = ANY ($1) AND status = 'recognized'
     )
     INSERT INTO revenue_recognition_entries
       (company_id, contract_id, obligation_id, period_number, period_end, recognition_amount, is_planned)
     SELECT company_id, contract_id, obligation_id, 0, period_end, -sum(recognition_amount), FALSE
     FROM recognized WHERE period_end > $2 OR earned < 0
     GROUP BY company_id, contract_id, obligation_id, period_end HAVING sum(recognition_amount) <> 0 RETURNING id`,
    [ids, date],
  );
  // Nothing was recognized beyond the day, so there is nothing to post and the status of the
  // contract stays untouched.
  if (rows.length === 0) return;
  // The new entries went in with period number 0, so the numbering has to follow.
  await numberEntries(client, contract.id);
  // A contract that was fully recognized is completed, and the corrections can be posted only on
  // an active one.
  await client.query("UPDATE revenue_contracts SET status = 'active' WHERE id = $1 AND status = 'completed'", [
    contract.id,
  ]);
  // Runs until today and not just until the day of the change, since the corrections bear the
  // later days whose revenue they reverse.
  await postHeldContract(client, author, contract.id, todayLocal());
  // Checks that each correction was really posted. One still pending makes the whole application
  // fail, so an obligation does not end with revenue taken back in part.
  const { rows: unposted } = await client.query<{ failure_reason: string | null }>(
    "SELECT failure_reason FROM revenue_recognition_entries WHERE id = ANY ($1) AND status = 'pending'",
    [rows.map(({ id }) => id)],
  );
  if (unposted[0])
    throw badRequest(
      `Revenue after ${date} could not be taken back: ${unposted[0].failure_reason ?? 'the contract is not active'}`,
    );
}

/**
 * Used by the appliers that change an existing obligation. A cancelled one is refused, since there
 * is nothing left to change in it.
 */
async function holdNamed(client: Transaction, contract: ContractRow, params: Record<string, unknown>) {
  const id = readId(params.obligation_id);
  if (id === null) throw badRequest('The modification names no obligation');
  const obligation = await holdObligation(client, contract, id);
  if (obligation.status === 'cancelled') throw badRequest(`"${obligation.name}" is cancelled`);
  return obligation;
}

/**
 * Plans one obligation anew from the day of the change. The new amount and dates must be stored
 * before, because just the id and the former amount are handed over. formerCents is the allocation
 * before the change, and callers whose change leaves the amount alone pass the present one.
 */
async function plan({ client, contract, date, treatment }: Change, id: number, formerCents: number): Promise<void> {
  await planContract(client, contract.id, [id], {
    date,
    treatment: treatment === 'cumulative_catchup' ? treatment : 'prospective',
    formerCents: new Map([[id, formerCents]]),
  });
}

async function changeObligationPrice(change: Change): Promise<string[]> {
  const { client, contract, params } = change;
  const obligation = await holdNamed(client, contract, params);
  const cents = readCents(params.new_allocated_amount);
  if (cents === null || cents < 0) throw badRequest('The new allocated amount must be zero or more');
  // Kept before the update, as both the price of the contract and the new plan need the old
  // amount.
  const formerCents = toCents(obligation.allocated_amount)!;
  await changeObligation(client, obligation, { allocated_amount: centsToDecimal(cents) });
  // The contract's price moves by the difference: from 1200 to 1500 adds 300, and from 1200 to 0
  // takes off 1200.
  await changePrice(client, contract.id, cents - formerCents);
  await plan(change, obligation.id, formerCents);
  return [`${obligation.name} is allocated ${formatMoney(cents)} instead of ${formatMoney(formerCents)}`];
}

async function extendTerm(change: Change): Promise<string[]> {
  const { client, contract, params } = change;
  const obligation = await holdNamed(client, contract, params);
  const end = readDate(params.new_end_date);
  if (end === null) throw badRequest('The new end date is no valid date');
  // An obligation without a start of its own is measured from the start of the contract.
  checkTerm(obligation.start_date ?? contract.start_date, end);
  // For an obligation recognized at one point in time the delivery date moves along with the end.
  // For the others the spread of false adds no column.
  const isDelivered = obligation.recognition_method === 'point_in_time';
  await changeObligation(client, obligation, { end_date: end, ...(isDelivered && { delivery_date: end }) });
  // The contract's end only ever moves later: one that ends on 30 June follows an obligation to 31
  // August, but not one to 31 May. A contract without an end stays open.
  await client.query(
    'UPDATE revenue_contracts SET end_date = GREATEST(end_date, $2), updated_at = now() WHERE id = $1 AND end_date IS NOT NULL',
    [contract.id, end],
  );
  await plan(change, obligation.id, toCents(obligation.allocated_amount)!);
  return [`${obligation.name} runs until ${end}`];
}

async function addObligation(change: Change): Promise<string[]> {
  const { client, contract, params, treatment } = change;
  // Leaves before anything is added here, so price and obligations of the present contract remain
  // as they are.
  if (treatment === 'separate_contract') return [await addContract(change)];
  const obligation = await insertObligation(client, contract, params);
  const cents = toCents(obligation.allocated_amount)!;
  // The addition raises the price by its whole amount, while the obligations already there keep
  // theirs.
  await changePrice(client, contract.id, cents);
  await plan(change, obligation.id, cents);
  return [`${obligation.name} is added for ${formatMoney(cents)}`];
}

/** What a contract is called whose own obligation is recognized in this way. */
const contractMethodOf: Record<ObligationMethod, ContractMethod> = {
  ratable: 'straight_line',
  point_in_time: 'milestone',
  milestone: 'milestone',
  percent_complete: 'percentage_of_completion',
  usage_based: 'usage_based',
};

/** The new contract takes over the customer and the accounts. */
async function addContract({ client, contract, params, date }: Change): Promise<string> {
  // Read by the rules for obligations, then turned into the new contract's own.
  const draft = await insertObligation(client, contract, params);
  // The draft served just to have the params read and checked. It is removed within the same
  // transaction, and the values returned for it are used from here on.
  await client.query('DELETE FROM performance_obligations WHERE id = $1', [draft.id]);
  if (toCents(draft.allocated_amount) === 0)
    throw badRequest('A separate contract needs an allocated amount above zero');
  const { company_id, customer_id, frequency, deferred_revenue_account_id, revenue_account_id } = contract;
  // Without a start of its own the new contract begins on the day of the modification.
  const start = draft.start_date ?? date;
  // The end is the draft's own, or else that of the present contract if it is not before the
  // start. Failing both it is the start itself: an addition from 1 July to a contract that ended
  // on 31 May runs for that one day.
  const columns = {
    contract_name: `${contract.contract_name}: ${draft.name}`,
    description: draft.description,
    customer_id,
    contract_value: draft.allocated_amount,
    recognition_method: contractMethodOf[draft.recognition_method],
    frequency,
    start_date: start,
    end_date: draft.end_date ?? (contract.end_date !== null && contract.end_date >= start ? contract.end_date : start),
    deferred_revenue_account_id,
    revenue_account_id,
  };
  // Picked one by one, so that the draft's id and its tie to the present contract do not travel
  // along. These belong to the new contract's obligation, whereas price, dates and method go into
  // the columns above.
  const { name, ssp_amount, delivery_date, description, item_id } = draft;
  const own = { name, ssp_amount, delivery_date, description, item_id };
  const created = await insertContract(client, company_id, columns, draft.recognition_method, [], own);
  return `${created.contract_name} is a contract of its own for ${formatMoney(toCents(draft.allocated_amount)!)}`;
}

async function changeObligation(
  client: Transaction,
  { id, company_id }: Pick<Obligation, 'id' | 'company_id'>,
  columns: object,
) {
  // Stamps updated_at with each change. It writes the columns and nothing more: adjusting the
  // contract's price or term and planning anew are left to the caller.
  await updateRow(client, 'performance_obligations', company_id, id, { ...columns, updated_at: new Date() });
}
