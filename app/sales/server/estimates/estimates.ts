// Writing, marking and deleting estimates. What a customer has signed stays as it was signed.

import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import { savedAnswer } from '../../../documents/server/document-saves.ts';
import { changeDocument, createDocument } from '../../../documents/server/document-writer.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { query, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { type EstimateStatus, estimateStatuses, type SavedEstimate } from '../../common/estimates.ts';
import { replaceSchedule } from '../payment-schedule.ts';
import { estimateKind } from './estimate-kind.ts';

/** Saves a new estimate with its payment schedule (`scheduleItems`), once for each form that is sent. */
export function createEstimate(author: Author, body: unknown): Promise<SavedEstimate> {
  // The estimate and its schedule are written through the one client that `postOnce` hands over.
  // The schedule comes second because it needs the id of the saved estimate.
  return postOnce(author.companyId, body, async (client) => {
    const saved = await createDocument(client, estimateKind, author, body);
    await saveGivenSchedule(client, author.companyId, saved.id, body);
    return savedAnswer(estimateKind, saved);
  });
}

/** Without `items` the lines stay, without `scheduleItems` the schedule. */
export function changeEstimate(author: Author, id: number, body: unknown): Promise<SavedEstimate> {
  const { companyId } = author;
  // The id from the path is spread in last, so it wins over an `id` in the body. It also makes the
  // same form content sent for two estimates two different bodies for `postOnce`.
  return postOnce(author.companyId, { ...fieldsOf(body), id }, async (client) => {
    // Has to be read before `changeDocument` writes. Read later, both texts would be equal, and a
    // link to the former offer would stay open.
    const offered = await readOffer(client, companyId, id);
    const saved = await changeDocument(client, estimateKind, author, id, body);
    await saveGivenSchedule(client, companyId, id, body);
    // Only what `readOffer` selects counts. A quantity raised from 2 to 3 ends the link, while a
    // new payment schedule alone leaves link and answer as they are.
    if (offered !== (await readOffer(client, companyId, id)))
      saved.row = await renewOffer(client, companyId, saved.row);
    return savedAnswer(estimateKind, saved);
  });
}

/** For users who know the customer's answer, and for those who want to correct what was accepted. */
export async function markEstimate(companyId: number, id: number, status: unknown): Promise<DocumentRow> {
  // `converted` can't be set by hand: `releaseEstimate` leads an estimate out of that status
  // through the `status_before` of its invoice link, and one marked here may have no such link.
  if (status === 'converted' || !estimateStatuses.includes(status as EstimateStatus))
    throw badRequest('Invalid status');
  // The columns of the customer's answer stay filled. An accepted estimate set back to draft keeps
  // them until a changed offer clears them in `renewOffer`.
  const columns = { status, updated_at: new Date() };
  const estimate = await updateRow<DocumentRow>({ query }, 'estimates', companyId, id, columns);
  if (!estimate) throw notFound('Estimate not found');
  return estimate;
}

/**
 * Keeps the row locked until the transaction ends. Take this lock before that of an invoice, as
 * `releaseEstimate` does, since opposite orders can deadlock. NO KEY UPDATE still lets others
 * insert rows that refer to the estimate.
 */
export async function holdEstimate(client: Transaction, companyId: number, id: number): Promise<DocumentRow> {
  const { rows } = await client.query<DocumentRow>(
    'SELECT * FROM estimates WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Estimate not found');
  return rows[0];
}

/** Columns of an estimate that nobody has answered yet. */
export const unanswered = {
  accepted_at: null,
  accepted_by_name: null,
  accepted_by_email: null,
  accepted_by_title: null,
  signature_type: null,
  signature_data: null,
  signature_ip: null,
  signature_user_agent: null,
  signature_hash: null,
  acceptance_terms_text: null,
  declined_at: null,
  decline_reason: null,
};

/** What a customer agrees to, as a text that changes with it. */
async function readOffer(client: Runner, companyId: number, id: number): Promise<string | undefined> {
  // `trim_scale` makes 2 and 2.00 the same text, so saving a form unchanged isn't taken for
  // another offer. The lines are sorted, with `id` deciding between equal positions, because
  // json_agg would otherwise promise no order.
  const { rows } = await client.query<{ offer: string }>(
    `SELECT json_build_array(customer_id, currency, total_amount, tax_amount, discount_amount, (
         SELECT json_agg(json_build_array(line_type, description, trim_scale(quantity), trim_scale(unit_price),
           trim_scale(tax_rate), amount) ORDER BY sort_order, id)
         FROM estimate_items WHERE estimate_id = estimates.id
       ))::text AS offer
     FROM estimates WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  return rows[0]?.offer;
}

/** Another offer needs another answer: links to the former one end. */
async function renewOffer(client: Transaction, companyId: number, estimate: DocumentRow): Promise<DocumentRow> {
  // Both refusals come after the changes were written, so they must leave the transaction as
  // errors for those writes to be rolled back.
  if (estimate.status === 'accepted')
    throw badRequest(
      'The customer has accepted this estimate as it is. Set it back to draft to change what it offers.',
    );
  if (estimate.status === 'converted')
    throw badRequest('This estimate was converted to an invoice. Change the invoice.');
  // With the token gone, the former link no longer leads to this row.
  const columns = { ...unanswered, acceptance_token: null, acceptance_token_expires_at: null, status: 'draft' };
  return (await updateRow<DocumentRow>(client, 'estimates', companyId, estimate.id, columns))!;
}

async function saveGivenSchedule(client: Transaction, companyId: number, id: number, body: unknown): Promise<void> {
  const { scheduleItems } = fieldsOf(body);
  // Only undefined is skipped. An empty list or null counts as given and is handed on.
  if (scheduleItems !== undefined) await replaceSchedule(client, companyId, 'estimate', id, scheduleItems);
}
