// Vendor credits: recorded with the goods that went back, listed, and deleted with all that they have paid. The ledger sees a
// credit when it is used; only returned goods leave stock at once.
import { readAmount, readDate, readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, priceLine, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow, requireOwn } from '../../../frame/server/rows.ts';
import { type MovedGoods, moveDocumentGoods } from '../../../inventory/server/costing/document-goods.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { getTaxCodeTotalRate } from '../../../tax/server/tax-split.ts';
import type {
  SavedVendorCredit,
  VendorCredit,
  VendorCreditDetail,
  VendorCreditItem,
  VendorCreditRefund,
} from '../../common/vendor-credits.ts';
import { holdBills } from '../payments/allocations.ts';
import { getVendorCreditOffsetAccount } from './credit-relief.ts';
import { type CreditRow, creditOwner, holdCredits, takeBackApplications } from './credit-uses.ts';

/**
 * A checked line of the body. Quantity and cost stay decimal text from the form to the database,
 * so no digits are lost to floating point.
 */
interface CreditItem {
  product_id: number | null;
  description: string | null;
  quantity: string;
  unit_cost: string;
  remove_from_inventory: boolean;
}

/** Records a credit. The body's amount is without tax; with lines it is what these come to. */
export async function createVendorCredit(
  client: Transaction,
  author: Author,
  body: unknown,
): Promise<SavedVendorCredit> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  const items = readItems(fields.items);
  const netCents = items.length > 0 ? sumItems(items) : readAmount(fields.amount);
  // Stops amounts that can't be read or held as well as lines that come to nothing, such as
  // returned goods all priced at 0.
  if (netCents === null || netCents <= 0) throw badRequest('The credit must come to more than 0');
  const credit_date = readDate(fields.credit_date);
  if (!credit_date) throw badRequest('A valid credit date is required');
  // The keys are column names: this object is spread into the new row as it stands.
  const named = {
    vendor_id: readId(fields.vendor_id),
    account_id: readId(fields.account_id),
    tax_code_id: readId(fields.tax_code_id),
  };
  if (named.vendor_id === null) throw badRequest('Please choose a vendor');
  // These ids come from the body, so they are checked against the company before anything is
  // stored under them.
  await requireOwn(client, companyId, {
    vendors: [named.vendor_id],
    accounts: [named.account_id],
    tax_codes: [named.tax_code_id],
    products: items.map((item) => item.product_id),
  });

  const percent = await getTaxCodeTotalRate(client, companyId, named.tax_code_id!);
  // The tax goes on top of the net amount: 200.00 at 10 percent gives 20.00 of tax and a credit of
  // 220.00. Both figures are stored, because `buildVendorCreditReliefLines` later takes the tax
  // share of each use from their ratio.
  const taxCents = sumPercentages([{ cents: netCents, percent }]);
  const amount = centsToDecimal(netCents + taxCents);
  // What remains starts at the full amount, tax included. No entry for the credit's own amount is
  // posted here, so the later uses have all of it to post.
  const credit = await insertRow<CreditRow>(client, 'vendor_credits', companyId, {
    ...named,
    credit_number: readText(fields.credit_number),
    credit_date,
    reason: readText(fields.reason),
    amount,
    tax_amount: centsToDecimal(taxCents),
    remaining_amount: amount,
    created_by: userId,
  });
  await storeItems(client, companyId, credit.id, items);
  // Needs the saved row, since the goods move under the credit's id.
  const { warnings, reopenedYears } = await returnGoods(client, author, credit, items);
  const summary = `Vendor credit ${credit.credit_number ?? ''} of ${formatMoney(toCents(amount)!)} recorded`;
  auditChange(client, companyId, actor, 'vendor_credit', credit.id, 'create', summary);
  return { success: true, id: credit.id, amount, inventory_warning: warnings.join(' ') || null, reopenedYears };
}

/** Deletes a credit. What it has paid is owed again, and its goods come back into stock. */
export async function deleteVendorCredit(client: Transaction, author: Author, id: number): Promise<ReopenedYear[]> {
  const { companyId, actor } = author;
  // Held before its uses are read: whoever applies or refunds a credit holds it too, so no new use
  // can slip in between the checks and the deletion.
  const credit = (await holdCredits(client, companyId, [id])).get(id)!;
  const { rowCount: refunds } = await client.query('SELECT FROM vendor_credit_refunds WHERE credit_id = $1', [id]);
  // Applications are undone below without asking, but a refund is money that has arrived on an
  // account, so the user has to remove it first.
  if (refunds > 0) throw badRequest('The vendor has paid back a part of this credit. Remove the refund first.');
  const applications = await client.query<{ bill_id: number }>(
    'SELECT bill_id FROM vendor_credit_applications WHERE credit_id = $1',
    [id],
  );
  // Bills, then goods, then the journal: whoever opens a closed year there keeps it from others who hold goods.
  await holdBills(
    client,
    companyId,
    applications.rows.map((each) => each.bill_id),
  );
  // With no goods in the list, the earlier return is undone.
  const { reopenedYears } = await returnGoods(client, author, credit, []);
  // Runs while the credit's row still exists, since it writes the remaining amount back to it. It
  // holds the same bills once more, which costs nothing in a transaction that has them already.
  const reopened = await takeBackApplications(client, companyId, credit);
  await client.query('DELETE FROM vendor_credits WHERE id = $1', [id]);
  const summary = `Vendor credit ${credit.credit_number ?? ''} of ${formatMoney(toCents(credit.amount)!)} deleted`;
  auditChange(client, companyId, actor, 'vendor_credit', id, 'delete', summary);
  // Both steps can open closed years, so the caller gets the years of both.
  return [...reopened, ...reopenedYears];
}

/** Takes returned goods out of stock. Their cost waits on the credit's account for the money that stands against it. */
async function returnGoods(
  client: Transaction,
  { companyId, userId }: Author,
  credit: CreditRow,
  items: readonly CreditItem[],
): Promise<MovedGoods> {
  const document = {
    companyId,
    userId,
    owner: creditOwner(credit.id),
    number: credit.credit_number,
    date: credit.credit_date,
  };
  const goods = items.filter((item) => item.remove_from_inventory);
  // The call is made even without goods, because an empty list is how `deleteVendorCredit` takes
  // an earlier movement back. No account is needed for that, so none is looked up or created.
  if (goods.length === 0) return moveDocumentGoods(client, document, 'sold', []);
  // Chosen in the same way as in `buildVendorCreditReliefLines`, so that the cost of the goods and
  // the later use of the credit meet on one account. Change both together.
  const accountId = credit.account_id ?? (await getVendorCreditOffsetAccount(companyId, client));
  return moveDocumentGoods(client, document, 'sold', goods, { accountId, description: 'Goods returned to vendor' });
}

function readItems(value: unknown): CreditItem[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw badRequest('items must be an array');
  return value.map((each, index) => {
    const fields = fieldsOf(each);
    const figure = (name: string) => {
      const text = readDecimal(fields[name] ?? '', { digits: 15, decimals: 4 });
      if (text === null || text.startsWith('-'))
        throw badRequest(`Line ${index + 1}: ${name.replace('_', ' ')} is not a number`);
      return text;
    };
    const product_id = readId(fields.product_id);
    // A line with a product takes its goods out of stock unless the body says false outright;
    // leaving the field out counts as yes. A line without a product never moves stock, whatever
    // the body says.
    return {
      product_id,
      description: readText(fields.description),
      quantity: figure('quantity'),
      unit_cost: figure('unit_cost'),
      remove_from_inventory: product_id !== null && fields.remove_from_inventory !== false,
    };
  });
}

/** What the lines come to; null for amounts that no column holds. */
function sumItems(items: readonly CreditItem[]): number | null {
  // One line that can't be priced makes the whole sum null, and it stays null through the lines
  // that follow. Otherwise 3 at 2.50 and 1 at 4.00 add up to 750 + 400 = 1150 cents.
  return items.reduce<number | null>((sum, { quantity, unit_cost }) => {
    const cents = priceLine(quantity, unit_cost);
    return sum === null || cents === null ? null : sum + cents;
  }, 0);
}

async function storeItems(
  client: Transaction,
  companyId: number,
  creditId: number,
  items: readonly CreditItem[],
): Promise<void> {
  if (items.length === 0) return;
  // Writes all lines in one statement, with the column types taken from the table itself. The
  // position in the list, from 0, is kept as `sort_order`, by which `listCreditItems` sorts. A
  // line without a description gets the product's name as it is now, so a later renaming doesn't
  // change it.
  await client.query(
    `INSERT INTO vendor_credit_items (
       company_id, credit_id, product_id, description, quantity, unit_cost, remove_from_inventory, sort_order
     )
     SELECT $1, $2, product_id, COALESCE(description, (SELECT name FROM products WHERE id = product_id)), quantity, unit_cost,
       remove_from_inventory, sort_order
     FROM json_populate_recordset(NULL::vendor_credit_items, $3)`,
    [companyId, creditId, JSON.stringify(items.map((item, sort_order) => ({ ...item, sort_order })))],
  );
}

export async function listVendorCredits(
  companyId: number,
  { vendor_id, status }: Record<string, string | undefined>,
): Promise<VendorCredit[]> {
  // A filter that is left out or empty becomes null and is switched off. A vendor id that can't be
  // read becomes 0 instead, so that a mistyped filter doesn't list the credits of all vendors.
  const { rows } = await query<VendorCredit>(
    `SELECT credit.*, vendor_name, username AS created_by_name
     FROM vendor_credits credit JOIN vendors vendor ON vendor.id = credit.vendor_id
       LEFT JOIN users ON users.id = credit.created_by
     WHERE credit.company_id = $1 AND ($2::integer IS NULL OR credit.vendor_id = $2)
       AND ($3::text IS NULL OR credit.status = $3)
     ORDER BY credit_date DESC, credit.id DESC`,
    [companyId, vendor_id ? (readId(vendor_id) ?? 0) : null, status || null],
  );
  return rows;
}

export async function readVendorCredit(companyId: number, id: number): Promise<VendorCreditDetail> {
  // The applications are gathered into one JSON list inside the query, so a credit used on three
  // bills still comes back as one row, and an unused one gets an empty list. Their amounts are
  // cast to text, since JSON would turn them into numbers. An application without an entry shows
  // the day it was created.
  const { rows } = await query<VendorCreditDetail>(
    `SELECT credit.*, vendor_name, username AS created_by_name, account_name, COALESCE((
       SELECT json_agg(json_build_object('id', application.id, 'bill_id', bill_id, 'bill_number', bill_number,
         'date', COALESCE(transaction_date, application.created_at::date), 'amount', application.amount::text)
         ORDER BY application.id)
       FROM vendor_credit_applications application JOIN bills ON bills.id = bill_id
         LEFT JOIN transactions entry ON entry.id = application.transaction_id
       WHERE credit_id = credit.id
     ), '[]') AS applications
     FROM vendor_credits credit JOIN vendors vendor ON vendor.id = credit.vendor_id
       LEFT JOIN users ON users.id = credit.created_by LEFT JOIN accounts account ON account.id = credit.account_id
     WHERE credit.id = $1 AND credit.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Vendor credit not found');
  // Read only once the credit is known to belong to the company.
  return { ...rows[0], items: await listCreditItems(companyId, id), refunds: await listCreditRefunds(companyId, id) };
}

/**
 * Filters by company itself, since its route calls it without reading the credit first; an unknown
 * credit gives an empty list there and no error. Lines without a product are kept, with no name or
 * sku.
 */
export async function listCreditItems(companyId: number, creditId: number): Promise<VendorCreditItem[]> {
  const { rows } = await query<VendorCreditItem>(
    `SELECT item.*, product.name AS product_name, sku
     FROM vendor_credit_items item LEFT JOIN products product ON product.id = item.product_id
     WHERE credit_id = $1 AND item.company_id = $2 ORDER BY sort_order, item.id`,
    [creditId, companyId],
  );
  return rows;
}

export async function listCreditRefunds(companyId: number, creditId: number): Promise<VendorCreditRefund[]> {
  // Newest first, and of refunds on the same day the one entered last. A refund whose account
  // isn't found is still listed, without the account's name.
  const { rows } = await query<VendorCreditRefund>(
    `SELECT refund.*, account_name AS deposit_account_name
     FROM vendor_credit_refunds refund LEFT JOIN accounts account ON account.id = deposit_to_account_id
     WHERE credit_id = $1 AND refund.company_id = $2 ORDER BY refund_date DESC, refund.id DESC`,
    [creditId, companyId],
  );
  return rows;
}
