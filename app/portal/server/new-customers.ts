// People who register or book by themselves become customers.
import { type Author, auditChange } from '../../frame/server/audit.ts';
import type { Transaction } from '../../frame/server/database.ts';
import { type Columns, updateRow } from '../../frame/server/rows.ts';
import { customerKind } from '../../parties/common/party-kinds.ts';
import { announceParty, type PartyRow } from '../../parties/server/parties.ts';

/** A name that another customer has gets a number behind it, whatever its letter case. */
export async function addCustomer(
  client: Transaction,
  { companyId, actor }: Author,
  name: string,
  columns: Columns,
): Promise<PartyRow> {
  // The name is secured first, with a row that holds little else; the remaining columns follow in
  // the same transaction, so a failure in between leaves no half-filled customer.
  const id = await takeName(client, companyId, name);
  const customer = (await updateRow<PartyRow>(client, 'customers', companyId, id, { ...columns, is_active: true }))!;
  auditChange(client, companyId, actor, 'customer', id, 'create', `Customer created: ${customer.customer_name}`);
  // Waits for the commit, so that nobody is told of a customer whose transaction was rolled back.
  client.afterCommit(() => announceParty(customerKind, customer, 'created'));
  return customer;
}

async function takeName(client: Transaction, companyId: number, name: string): Promise<number> {
  // Tries 'Ann Lee', then 'Ann Lee 2', 'Ann Lee 3' and so on until one is free; there is no upper
  // limit.
  for (let number = 1; ; number += 1) {
    // Two guards work together. NOT EXISTS finds names that differ only in letter case or outer
    // spaces; ON CONFLICT catches the identical name that another transaction adds at the same
    // moment. Either way no row comes back and the next number is tried. Only stored names are
    // trimmed for the comparison, not the new one.
    const { rows } = await client.query<{ id: number }>(
      `INSERT INTO customers (company_id, customer_name)
       SELECT $1, $2 WHERE NOT EXISTS (
         SELECT FROM customers WHERE company_id = $1 AND lower(btrim(customer_name)) = lower($2)
       ) ON CONFLICT (company_id, customer_name) DO NOTHING RETURNING id`,
      [companyId, number === 1 ? name : `${name} ${number}`],
    );
    if (rows[0]) return rows[0].id;
  }
}
