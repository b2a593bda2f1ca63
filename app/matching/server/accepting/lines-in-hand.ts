// Bank lines that are about to be settled. Whoever accepts, ties or takes back lines of a company takes turns: two sides of
// one transfer, accepted in two windows at once, would otherwise both be posted. The turn comes before all other locks, the
// lines themselves after documents and entries: deleting one of those empties the lines' columns in that order.

import type { LineStatus, MatchStage } from '../../../banking/common/bank-lines.ts';
import type { SoughtLine } from '../../../banking/server/existing-entries.ts';
import { toCents } from '../../../frame/common/money.ts';
import { prepared, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { notFound, Refusal } from '../../../frame/server/refusal.ts';
import { isReconcilableSql } from '../../../ledger/common/account-types.ts';
import type { SplitAllocation } from '../../common/bank-review.ts';

export async function takeReviewTurn(client: Transaction, companyId: number): Promise<void> {
  await client.query("SELECT pg_advisory_xact_lock(hashtextextended('bank review', $1))", [companyId]);
}

export interface LineInHand {
  id: number;
  /** Changes with every change of the row, whoever makes it. */
  version: string;
  status: LineStatus;
  match_stage: MatchStage;
  date: string;
  /** Above 0 for money in. */
  cents: number;
  description: string;
  /** What people read. */
  title: string;
  reference: string | null;
  bank_account_id: number | null;
  bank_account_name: string | null;
  is_withdrawn: boolean;
  is_assigned_by_hand: boolean;
  assigned_account_id: number | null;
  /** The other side is an account with statements of its own. */
  is_transfer: boolean;
  assigned_vendor_id: number | null;
  assigned_customer_id: number | null;
  assigned_memo: string | null;
  splits: SplitAllocation[];
  matched_transaction_id: number | null;
  rejectedIds: number[];
  fileBatchId: number | null;
  sourceType: string;
  /** The documents that the line pays. */
  allocations: LineAllocation[];
}

/** One whose bank account belongs to a ledger account. */
export type ReadyLine = LineInHand & { bank_account_id: number };

export interface LineAllocation {
  invoice_id: number | null;
  bill_id: number | null;
  /** The customer or vendor of the document. */
  party_id: number | null;
  cents: number;
}

/** Not locked: whoever changes the line afterwards asks for the same version. */
export async function readLineInHand(client: Runner, companyId: number, id: number): Promise<LineInHand> {
  const [line] = await readLinesInHand(client, companyId, [id]);
  if (!line) throw notFound('Transaction not found');
  return line;
}

/** Those that are there, in the order given. */
export async function readLinesInHand(
  client: Runner,
  companyId: number,
  ids: readonly number[],
): Promise<LineInHand[]> {
  const { rows } = await client.query(lineStatement, [ids, companyId]);
  return rows.map(({ amount, allocations, ...line }) => ({
    ...line,
    cents: toCents(amount)!,
    allocations: allocations.map(({ amount, ...each }: { amount: string }) => ({ ...each, cents: toCents(amount)! })),
  }));
}

const lineStatement = prepared(`
  SELECT line.id, line.xmin::text AS version, status, match_stage, source_date AS date, source_amount AS amount,
     source_description AS description,
     COALESCE(cleaned_description, source_description) AS title, source_reference AS reference, bank_account_id,
     bank.account_name AS bank_account_name, withdrawn_at IS NOT NULL AS is_withdrawn, is_assigned_by_hand,
     assigned_account_id,
     COALESCE(${isReconcilableSql}, FALSE) AS is_transfer, assigned_vendor_id, assigned_customer_id, assigned_memo,
     COALESCE(assigned_split_allocations, '[]') AS splits, matched_transaction_id,
     rejected_transaction_ids AS "rejectedIds", file_batch_id AS "fileBatchId", source_type AS "sourceType",
     ARRAY(
       SELECT json_build_object(
         'invoice_id', invoice_id, 'bill_id', bill_id, 'amount', amount::text,
         'party_id', COALESCE(
           (SELECT customer_id FROM invoices WHERE id = invoice_id), (SELECT vendor_id FROM bills WHERE id = bill_id)
         )
       )
       FROM pending_transaction_allocations WHERE pending_transaction_id = line.id ORDER BY id
     ) AS allocations
   FROM unnest($1::integer[]) WITH ORDINALITY AS given (id, place)
     JOIN pending_transactions line ON line.id = given.id AND line.company_id = $2
     LEFT JOIN accounts bank ON bank.id = bank_account_id
     LEFT JOIN accounts account ON account.id = assigned_account_id
   ORDER BY place`);

/** The same for a line that has to be pending. */
export async function readPendingLine(client: Runner, companyId: number, id: number): Promise<LineInHand> {
  const line = await readLineInHand(client, companyId, id);
  if (line.status !== 'pending') throw handledElsewhere();
  return line;
}

/** The page reads its list again and shows the sentence as information. */
export const handledElsewhere = (sentence = 'This bank line was already handled — refreshing your list.'): Refusal =>
  new Refusal(409, sentence, { refresh: true });

export const unmappedSentence = 'Choose first which ledger account this bank account belongs to';

export function soughtLine(line: ReadyLine): SoughtLine {
  const { bank_account_id: ledgerAccountId, date, cents, description, reference, rejectedIds } = line;
  const { assigned_account_id: assignedAccountId, fileBatchId, sourceType } = line;
  return {
    ...{ ledgerAccountId, date, cents, description, reference, assignedAccountId },
    ...{ rejectedIds, fileBatchId, sourceType },
  };
}
