// The ways in which templates become documents on the server: the run that makes what is due in all companies, and the
// buttons for one template.
import { batchesOf } from '../../../frame/common/batches.ts';
import { readDate } from '../../../frame/common/body-columns.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, actAs, currentActor } from '../../../frame/server/audit.ts';
import { database, isConnectionError, query, type Transaction, transaction } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { isDeadlock, journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import {
  calculateMemorizedTransactionDates,
  mostMissed,
  runsByItself,
  waitsForAnswer,
} from '../../common/template-dates.ts';
import { type CaughtUp, type CreatedDocument, type CreatedNow, isFrequency } from '../../common/templates.ts';
import { type Failed, holdDue, inTurns, postUnasked, reasonOf } from '../due.ts';
import {
  advanceTemplate,
  type Created,
  createFromTemplate,
  documentTypeOf,
  noteDocument,
  prepareRates,
  skipMissed,
} from './creating.ts';
import { missingTemplate, readTemplate, type TemplateRow } from './templates.ts';

export type FailedTemplate = Failed<DueTemplate>;

/** What the run has to know of each; `template_data` only says in which currency it is. */
type DueTemplate = Pick<
  TemplateRow,
  | 'id'
  | 'company_id'
  | 'transaction_type'
  | 'template_name'
  | 'is_active'
  | 'status'
  | 'auto_create'
  | 'frequency'
  | 'days_in_advance'
  | 'next_date'
  | 'end_date'
  | 'resumed_on'
  | 'template_data'
> & { is_open: boolean };

/**
 * Makes the documents that are due, of all companies or of one, each on its own date: whatever was missed comes in the
 * order of its dates. Answers the templates that could not be served; they keep their dates and are tried again.
 */
export async function processMemorizedTransactions(companyId: number | null = null): Promise<FailedTemplate[]> {
  const failed: FailedTemplate[] = [];
  for (;;) {
    const due = await findDue(
      companyId,
      failed.map(({ item }) => item.id),
    );
    if (due.length === 0) break;
    await prepareRates(database, due);
    await inTurns(groupsOf(due), async (group) => {
      const refused = await createTogether(group);
      for (const { item, reason } of refused) await noteFailure(item.id, reason);
      failed.push(...refused);
    });
  }
  return failed;
}

/** Those of all companies at once, so their lines are left out: they would take more memory than the server has. */
async function findDue(companyId: number | null, failedIds: readonly number[]): Promise<DueTemplate[]> {
  const today = todayLocal();
  const { rows } = await query<DueTemplate>(
    `SELECT template.id, company_id, transaction_type, template_name, template.is_active, status, auto_create, frequency,
       days_in_advance, next_date, end_date, resumed_on, company.is_active AS is_open,
       CASE jsonb_typeof(template_data) WHEN 'object' THEN jsonb_build_object(
         'currency_code', template_data -> 'currency_code', 'currency', template_data -> 'currency'
       ) ELSE template_data END AS template_data
     FROM memorized_transactions template JOIN companies company ON company.id = company_id
     WHERE template.is_active AND status = 'active' AND auto_create AND frequency <> 'manual' AND next_date <= $1
       AND ($2::integer IS NULL OR company_id = $2) AND template.id <> ALL ($3)
     ORDER BY next_date, template.id`,
    [today, companyId, failedIds],
  );
  return rows.filter((template) => !waitsForAnswer(template, today));
}

/** More would keep those waiting who save a document of the same kind. */
const largestGroup = 20;

/** Of one company and one kind each: they take the same locks in the same order. */
function groupsOf(due: readonly DueTemplate[]): DueTemplate[][] {
  const kinds = Map.groupBy(due, (template) => `${template.company_id} ${template.transaction_type}`);
  return [...kinds.values()].flatMap((templates) => batchesOf(templates, largestGroup));
}

/**
 * Makes the documents of a group in one transaction, so that the company's accounts are locked once for all of them: others
 * post meanwhile. What is refused goes alone.
 */
async function createTogether(group: readonly DueTemplate[]): Promise<FailedTemplate[]> {
  try {
    return await actAs({ id: 0, ip: '', agreed: [] }, () =>
      journalTransaction(async (client) => {
        const { company_id: companyId } = group[0]!;
        const ids = group.map(({ id }) => id);
        const held = await holdDue<TemplateRow>(client, 'memorized_transactions', companyId, ids);
        const failed: FailedTemplate[] = [];
        for (const item of group) {
          const template = held.find(({ id }) => id === item.id);
          try {
            if (template) await client.savepoint(() => createIfDue(client, template, item.is_open));
          } catch (error) {
            if (isConnectionError(error) || isDeadlock(error)) throw error;
            failed.push({ item, reason: reasonOf(error) });
          }
        }
        return failed;
      }),
    );
  } catch (error) {
    if (isConnectionError(error)) throw error;
    // What was refused at the very end, such as a day that was locked meanwhile, concerns some of them only.
    return postUnasked(group, ({ id, company_id, is_open }) =>
      journalTransaction(async (client) => createIfDue(client, await holdTemplate(client, company_id, id), is_open)),
    );
  }
}

/** Does nothing where somebody else was quicker. */
async function createIfDue(client: Transaction, template: TemplateRow, isOpen: boolean): Promise<void> {
  const today = todayLocal();
  if (template.next_date > today || !runsByItself(template) || waitsForAnswer(template, today)) return;
  if (!isOpen) throw badRequest('The company is deactivated');
  if (isOver(template)) await endTemplate(client, template);
  else await createFromTemplate(client, authorOf(template), template);
}

function isOver(template: TemplateRow): boolean {
  return template.end_date !== null && calculateMemorizedTransactionDates(template).invoiceDate > template.end_date;
}

async function endTemplate(client: Transaction, { id }: TemplateRow): Promise<void> {
  await client.query("UPDATE memorized_transactions SET status = 'ended', updated_at = now() WHERE id = $1", [id]);
}

/** Whoever has written the template has written what comes of it. */
function authorOf({ company_id: companyId, written_by: userId }: TemplateRow): Author {
  return { companyId, userId, actor: { ...currentActor(), id: userId ?? 0, ip: '' } };
}

async function noteFailure(id: number, reason: string): Promise<void> {
  await query(
    'UPDATE memorized_transactions SET last_failure = $2 WHERE id = $1 AND last_failure IS DISTINCT FROM $2',
    [id, reason],
  );
}

export const templateJob: Job = {
  name: 'Memorized transactions',
  // Not only at night: many computers sleep then.
  schedule: '5 * * * *',
  run: async () => {
    for (const { item, reason } of await processMemorizedTransactions())
      console.log(`Memorized transaction not created: ${item.template_name}: ${reason}`);
  },
};

/** Makes the template's next document at once, due or not. `expected_date` is the document's date as the page showed it. */
export async function createNow(author: Author, id: number, body: unknown): Promise<CreatedNow> {
  const { companyId } = author;
  const asked = fieldsOf(body);
  await prepareRatesFor(companyId, id);
  return postOnce(companyId, { ...asked, id }, async (client) => {
    const template = await holdTemplate(client, companyId, id);
    const expected = readDay(asked.expected_date);
    if (expected && expected !== nextDateOf(template))
      throw movedOn(template, await findMade(client, template, expected));
    const created = await createFromTemplate(client, { ...authorOf(template), actor: author.actor }, template);
    return { transaction_type: template.transaction_type, id: created.document.id, ...created };
  });
}

/**
 * Moves the template on after a form that it had filled was saved. `expected_date` is the date that the template had when
 * it filled the form: if it has moved on since, the refusal names the document that exists already. `document_id` is the
 * saved document, for whoever comes later.
 */
export function advanceNextDate(companyId: number, id: number, body: unknown): Promise<string> {
  return transaction(async (client) => {
    const { transaction_date, expected_date, document_id } = fieldsOf(body);
    const template = await holdTemplate(client, companyId, id);
    // The document is saved already, and nothing about it is wrong: the template has to be mended, not the form.
    if (!isFrequency(template.frequency)) throw new Error(`Invalid frequency: ${template.frequency}`);
    if (!isEmptyField(transaction_date) && !validateDate(transaction_date, todayLocal())) throw invalidDate;
    const date = readDay(transaction_date) ?? nextDateOf(template);
    const expected = readDay(expected_date) ?? nextDateOf(template);
    const ownId = readId(document_id);
    if (expected !== nextDateOf(template)) {
      const made = await findMade(client, template, expected);
      // Sent twice, or in the place of one that was deleted.
      if (made && (made.id === ownId || !made.is_there)) return template.next_date;
      throw movedOn(template, made);
    }
    if (ownId) await noteDocument(client, template, { type: documentTypeOf(template), id: ownId, date }, expected);
    return advanceTemplate(client, template, date);
  });
}

/** What becomes of the documents that a template has missed: they are made, or left out. */
export async function settleMissed(author: Author, id: number, action: unknown): Promise<CaughtUp> {
  const { companyId } = author;
  if (action === 'skip') {
    const next_date = await transaction(async (client) =>
      skipMissed(client, await holdTemplate(client, companyId, id)),
    );
    return { created: 0, next_date, reopenedYears: [] };
  }
  if (action !== 'create') throw badRequest("action must be 'create' or 'skip'");
  await prepareRatesFor(companyId, id);
  const years = new Map<string, ReopenedYear>();
  let created = 0;
  for (; created < mostMissed; created += 1) {
    const next = await journalTransaction((client) => createNextMissed(client, author, id));
    if (!next) break;
    for (const year of next.reopenedYears) years.set(year.fiscalYearEnd, year);
  }
  const { next_date } = await readTemplate(companyId, id);
  return { created, next_date, reopenedYears: [...years.values()] };
}

/** Each in a transaction of its own: what stands in the books stays there when a later one is refused. */
async function createNextMissed(client: Transaction, author: Author, id: number): Promise<Created | null> {
  const template = await holdTemplate(client, author.companyId, id);
  if (template.next_date > todayLocal() || !runsByItself(template)) return null;
  if (!isOver(template)) return createFromTemplate(client, { ...authorOf(template), actor: author.actor }, template);
  await endTemplate(client, template);
  return null;
}

const nextDateOf = (template: TemplateRow): string => calculateMemorizedTransactionDates(template).invoiceDate;

async function holdTemplate(client: Transaction, companyId: number, id: number): Promise<TemplateRow> {
  const [template] = await holdDue<TemplateRow>(client, 'memorized_transactions', companyId, [id]);
  if (!template) throw notFound(missingTemplate);
  return template;
}

async function prepareRatesFor(companyId: number, id: number): Promise<void> {
  await prepareRates(database, [await readTemplate(companyId, id)]);
}

const invalidDate = badRequest('A valid date is required');

function readDay(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  const day = readDate(value);
  if (!day) throw invalidDate;
  return day;
}

interface MadeDocument {
  type: CreatedDocument['type'];
  id: number;
  number: string | null;
  date: string;
  /** False after it was deleted. */
  is_there: boolean;
}

/** What was made for that date of the template. A form has said which document that is, so it may be another company's. */
async function findMade(client: Transaction, { id }: TemplateRow, date: string): Promise<MadeDocument | null> {
  const { rows } = await client.query<MadeDocument>(
    `SELECT document_type AS type, document_id AS id, created_date AS date,
       COALESCE(invoice_number, bill_number, entry.reference_number) AS number,
       COALESCE(invoice.id, bill.id, entry.id) IS NOT NULL AS is_there
     FROM memorized_transaction_history made
       LEFT JOIN invoices invoice
         ON document_type = 'invoice' AND invoice.id = document_id AND invoice.company_id = made.company_id
       LEFT JOIN bills bill ON document_type = 'bill' AND bill.id = document_id AND bill.company_id = made.company_id
       LEFT JOIN transactions entry
         ON document_type = 'transaction' AND entry.id = document_id AND entry.company_id = made.company_id
     WHERE memorized_transaction_id = $1 AND occurrence_date = $2
     ORDER BY is_there DESC, made.id DESC LIMIT 1`,
    [id, date],
  );
  return rows[0] ?? null;
}

function movedOn(template: TemplateRow, made: MadeDocument | null): Refusal {
  const next = formatDateOnPaper(nextDateOf(template));
  if (!made?.is_there) return new Refusal(409, `This template has moved on to ${next} meanwhile.`, { existing: null });
  const { is_there, ...existing } = made;
  const name = { invoice: 'Invoice', bill: 'Bill', transaction: 'A journal entry' }[made.type];
  const named = `${name} ${made.number ?? ''}`.trim();
  const sentence = `${named} of ${formatDateOnPaper(made.date)} was made from this template already. If there are two now, delete one of them.`;
  return new Refusal(409, sentence, { existing });
}
