// Pairs many charges with the bills that they pay, in one pass.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { BillMatch, LineRefusal } from '../../common/bank-review.ts';
import { readLineIds } from '../accepting/line-ids.ts';
import { readPendingLine } from '../accepting/lines-in-hand.ts';
import { linkLine, readLinks } from './line-links.ts';
import { pairWithDocuments, readOpenDocuments } from './open-documents.ts';

/** Charges that would pay a bill in full, each bill once. */
export async function previewBillMatches(companyId: number): Promise<BillMatch[]> {
  // Turns the sign around for the page, so a charge of -45.00 is shown as 45.00, while the
  // condition still tests the stored, negative amount. Lines that may be in the books already are
  // left out, and older charges come first.
  const { rows } = await database.query(
    `SELECT line.id, source_date, source_description, -source_amount AS source_amount, account_name AS bank_account_name,
       source_description AS description, assigned_vendor_id
     FROM pending_transactions line JOIN accounts account ON account.id = bank_account_id
     WHERE line.company_id = $1 AND status = 'pending' AND source_amount < 0
       AND match_stage NOT IN ('matches_existing', 'duplicate') AND withdrawn_at IS NULL
     ORDER BY source_date, line.id`,
    [companyId],
  );
  const bills = await readOpenDocuments(database, companyId, 'bill');
  const charges = rows.map((line) => ({ ...line, cents: toCents(line.source_amount)! }));
  // Only proposes pairs. They become links when they are handed to `linkBillMatches`, which checks
  // them anew.
  return (await pairWithDocuments(charges, 'bill', bills)).map(({ line, document, confidence }) => ({
    pending_transaction_id: line.id,
    source_date: line.source_date,
    source_description: line.source_description,
    source_amount: line.source_amount,
    bank_account_name: line.bank_account_name,
    bill_id: document.id,
    bill_number: document.number,
    bill_date: document.document_date,
    due_date: document.due_date,
    vendor_name: document.party_name,
    confidence,
  }));
}

/** Links each charge to its bill with its full amount. A pair that doesn't fit any more is refused alone. */
export async function linkBillMatches(
  companyId: number,
  value: unknown,
): Promise<{ linked_ids: number[]; errors: LineRefusal[] }> {
  // Anything but a list counts as an empty one.
  const matches = (Array.isArray(value) ? value : []).map(fieldsOf);
  const lineIds = readLineIds(matches.map((match) => match.pending_transaction_id));
  const linked_ids: number[] = [];
  const errors: LineRefusal[] = [];
  // One after the other, each in a transaction of its own, so a refusal leaves the links made
  // before it in place. The index leads from an id back to its match, which relies on both lists
  // having the same order.
  for (const [index, id] of lineIds.entries()) {
    try {
      // The amount comes from the stored line, not from the request: -4500 cents are allocated as
      // 45.00. If the bill owes less by now, `linkLine` refuses the pair.
      const { cents } = await readPendingLine(database, companyId, id);
      const bill_id = matches[index]!.bill_id;
      await linkLine(companyId, id, 'bill', readLinks([{ bill_id, amount: centsToDecimal(Math.abs(cents)) }], 'bill'));
      linked_ids.push(id);
    } catch (error) {
      // Only refusals are reported per line. Any other error ends the run, though the pairs linked
      // until then stay linked.
      if (!(error instanceof Refusal)) throw error;
      errors.push({ id, error: error.message });
    }
  }
  return { linked_ids, errors };
}
