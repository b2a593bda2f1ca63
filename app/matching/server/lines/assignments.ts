// What a person decides about a line before accepting it: account, customer or vendor, memo. Runs leave such lines alone.
import { pickField, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { type Columns, requireOwn } from '../../../frame/server/rows.ts';

/** A field that is missing leaves its column alone. */
export interface Assignment {
  assigned_account_id?: number | null;
  assigned_vendor_id?: number | null;
  assigned_customer_id?: number | null;
  assigned_memo?: string | null;
}

/** The body of `PATCH /api/transaction-matching/pending/:id`. */
export function readAssignment(body: unknown): Assignment {
  const fields = fieldsOf(body);
  const assignment: Assignment = {};
  if (fields.assigned_account_id !== undefined)
    assignment.assigned_account_id = readReference(fields.assigned_account_id || null);
  if (fields.assigned_vendor_id !== undefined)
    assignment.assigned_vendor_id = readReference(fields.assigned_vendor_id || null);
  if (fields.assigned_customer_id !== undefined)
    assignment.assigned_customer_id = readReference(fields.assigned_customer_id || null);
  if (fields.assigned_memo !== undefined) assignment.assigned_memo = readText(fields.assigned_memo || null);
  if (Object.keys(assignment).length === 0) throw badRequest('No fields to update');
  return assignment;
}

/** What a row's pickers say when its existing match is confirmed: an account, and a customer, vendor or employee. */
export async function readCorrection(client: Runner, companyId: number, body: unknown): Promise<Assignment> {
  const fields = fieldsOf(body);
  const accountId = readReference(pickField(fields, ['update_account_id']) || null);
  const correction: Assignment = accountId ? { assigned_account_id: accountId } : {};
  if (isEmptyField(fields.update_entity_id)) return correction;
  if (fields.update_entity_type === 'employee')
    return { ...correction, ...(await employeeAssignment(client, companyId, readId(fields.update_entity_id))) };
  const isCustomer = fields.update_entity_type === 'customer';
  return {
    ...correction,
    assigned_vendor_id: isCustomer ? null : readReference(fields.update_entity_id || null),
    assigned_customer_id: isCustomer ? readReference(fields.update_entity_id || null) : null,
  };
}

/** Employees are no parties of the books: the memo names them. */
async function employeeAssignment(client: Runner, companyId: number, id: number | null): Promise<Assignment> {
  const { rows } = await client.query<{ name: string }>(
    `SELECT trim(first_name || ' ' || last_name) AS name FROM employees WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Employee not found');
  return { assigned_vendor_id: null, assigned_customer_id: null, assigned_memo: `Employee: ${rows[0].name}` };
}

export async function assignLines(
  client: Transaction,
  companyId: number,
  lineIds: readonly number[],
  assignment: Assignment,
): Promise<void> {
  const { assigned_account_id, assigned_vendor_id, assigned_customer_id } = assignment;
  await requireOwn(client, companyId, {
    accounts: [assigned_account_id],
    vendors: [assigned_vendor_id],
    customers: [assigned_customer_id],
  });
  const columns: Columns = { ...assignment, is_assigned_by_hand: true, updated_at: new Date() };
  // The chosen account takes the place of what a rule has split the line into.
  if (assigned_account_id) columns.assigned_split_allocations = null;
  const names = Object.keys(columns);
  await client.query(
    `UPDATE pending_transactions SET ${names.map((name, index) => `${name} = $${index + 3}`).join(', ')}
     WHERE company_id = $1 AND id = ANY ($2)`,
    [companyId, lineIds, ...Object.values(columns)],
  );
  if (assigned_account_id) await dropUsedUpLinks(client, companyId, lineIds);
}

/** Documents that use up the whole line leave nothing for an account: whoever chooses one doesn't mean them. */
async function dropUsedUpLinks(client: Transaction, companyId: number, lineIds: readonly number[]): Promise<void> {
  await client.query(
    `WITH used_up AS (
       SELECT line.id FROM pending_transactions line
         JOIN pending_transaction_allocations part ON part.pending_transaction_id = line.id
       WHERE line.company_id = $1 AND line.id = ANY ($2) AND status = 'pending'
       GROUP BY line.id HAVING sum(amount) >= abs(source_amount)
     ), dropped AS (
       DELETE FROM pending_transaction_allocations WHERE pending_transaction_id IN (SELECT id FROM used_up)
     )
     UPDATE pending_transactions SET linked_invoice_id = NULL, linked_bill_id = NULL, link_type = NULL
     WHERE id IN (SELECT id FROM used_up)`,
    [companyId, lineIds],
  );
}
