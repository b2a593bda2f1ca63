// Costs that a firm has paid for its clients' cases: ordinary bills that are tagged to a matter. Hard costs are passed on as they
// are, soft ones carry the firm's markup. Tagging posts nothing.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { decimalColumn, readReference } from '../../../frame/server/routes.ts';
import { holdRecord, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { billCostSql } from '../../../purchases/server/bills/bill-kind.ts';
import type { MatterCost } from '../../common/billing.ts';

/** Percent that the client pays on top, with the row of `companies` beside it. */
export const markupSql = `COALESCE(bill.markup_percent,
  CASE WHEN bill.cost_type = 'soft' THEN company.soft_cost_markup_percent END, 0)`;

/** Neither billed to the client yet, nor given back by a settlement. */
export const isOpenCostSql = 'bill.billed_on_invoice_id IS NULL AND bill.reimbursed_by_recovery_id IS NULL';

interface TaggedBill {
  id: number;
  matter_id: number | null;
  cost_type: string | null;
  markup_percent: string | null;
  billable: boolean | null;
  billed_on_invoice_id: number | null;
  reimbursed_by_recovery_id: number | null;
  updated_at: Date;
}

const readMarkup = decimalColumn('markup_percent', { digits: 9, decimals: 4 });

/** Tags a bill, or takes its tag off when the body names no matter. */
export async function tagCost(client: Transaction, companyId: number, billId: number, body: unknown) {
  const fields = fieldsOf(body);
  const stored = await holdRecord<TaggedBill>(client, 'bills', companyId, billId, undefined, 'Bill not found');
  if (stored.billed_on_invoice_id !== null)
    throw new Refusal(
      422,
      'This cost was already billed to the client on an invoice. Void or edit that invoice first.',
    );
  if (stored.reimbursed_by_recovery_id !== null)
    throw new Refusal(422, 'This cost was already given back by a settlement. Void its distribution first.');
  const matter_id = readReference(fields.matter_id);
  await requireOwn(client, companyId, { matters: [matter_id] });
  const cost_type = readText(fields.cost_type);
  if (cost_type !== null && cost_type !== 'hard' && cost_type !== 'soft')
    throw badRequest("cost_type must be 'hard' or 'soft'");
  const bill = await updateRow<TaggedBill>(client, 'bills', companyId, billId, {
    matter_id,
    cost_type,
    markup_percent: readMarkup(fields.markup_percent),
    billable: typeof fields.billable === 'boolean' ? fields.billable : (stored.billable ?? true),
  });
  const { id, markup_percent, billable } = bill!;
  return { id, matter_id, cost_type, markup_percent, billable };
}

export async function listCosts(companyId: number, matterId: number): Promise<MatterCost[]> {
  const { rows } = await query<MatterCost>(
    `SELECT bill.id, bill_number, bill_date, bill.total_amount, cost_type, markup_percent, billable, billed_on_invoice_id,
       invoice_number AS billed_on_invoice_number, reimbursed_by_recovery_id, vendor_name,
       ${markupSql}::float8 AS effective_markup,
       round(${billCostSql} * (1 + ${markupSql} / 100), 2)::float8 AS billable_amount
     FROM bills bill
       JOIN companies company ON company.id = bill.company_id
       LEFT JOIN vendors vendor ON vendor.id = bill.vendor_id
       LEFT JOIN invoices invoice ON invoice.id = billed_on_invoice_id
     WHERE bill.company_id = $1 AND bill.matter_id = $2
     ORDER BY bill_date DESC, bill.id DESC`,
    [companyId, matterId],
  );
  return rows;
}
