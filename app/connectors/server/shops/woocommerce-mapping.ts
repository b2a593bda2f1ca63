// Where the money of a WooCommerce shop lands: each way to pay has an account of its own, since each pays out by itself.
import type { AccountType } from '../../../frame/common/account-types.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { readId } from '../../../frame/server/routes.ts';
import {
  type AccountMapping,
  anyOf,
  type MappingField,
  makeMappingModule,
  problemOf,
} from '../mapping/mapping-module.ts';
import { listOf } from './sale-lines.ts';
import { income, owed, refuseTaxAsIncome, taxNames } from './shop-accounts.ts';

/**
 * Used for the default field, for the fields made per method and for the check in validateExtra,
 * so that what the form offers and what is accepted stay the same.
 */
const METHOD_ACCOUNT_TYPES: readonly AccountType[] = ['Bank', 'Other Current Asset'];

/** Nobody holds the money of these: it comes straight to the merchant, and no payout follows. */
export const DIRECT_GATEWAYS: ReadonlySet<string> = new Set(['cod', 'cheque', 'bacs']);

export const woocommerceMapping = makeMappingModule({
  slug: 'woocommerce',
  noun: 'WooCommerce orders',
  fieldTypes: {
    sales_account_id: income,
    shipping_income_account_id: income,
    tax_payable_account_id: owed,
    default_receipt_account_id: METHOD_ACCOUNT_TYPES,
  },
  fieldLabels: {
    sales_account_id: 'Product sales',
    shipping_income_account_id: 'Shipping charged to customers',
    tax_payable_account_id: 'Sales tax collected',
    default_receipt_account_id: 'Payments by any other method',
  },
  // Sales alone is always needed. Shipping falls back to the sales account, a missing tax account
  // only stops orders that have tax, and the place where payments land may be given in two ways,
  // which validateExtra checks.
  requiredFields: () => ['sales_account_id'],
  suggest: (pick) => ({
    sales_account_id: pick(
      income,
      [
        anyOf('online', 'web', 'woocommerce', 'ecommerce', 'e-commerce'),
        anyOf('product', 'merchandise'),
        anyOf('sales', 'revenue'),
      ],
      true,
    ),
    shipping_income_account_id: pick(income, [anyOf('shipping', 'freight', 'delivery')]),
    tax_payable_account_id: pick(owed, taxNames),
    default_receipt_account_id: pick(METHOD_ACCOUNT_TYPES, [anyOf('undeposited')]),
  }),
  // Checks what fieldTypes can't: the accounts per method have no fixed names, since they depend
  // on the shop.
  validateExtra: (mapping, _answers, toolkit) => {
    const { errors, warnings, same, byId } = toolkit;
    const methods = methodAccounts(mapping);
    for (const [method, accountId] of methods) {
      // An id that can't be read is looked up as 0, so each filled-in method goes through the same
      // check. A method "cod" that points at an expense account such as Rent is refused with its
      // name in front.
      const problem = problemOf(byId.get(readId(accountId) ?? 0), METHOD_ACCOUNT_TYPES);
      if (problem) errors.push(`Payment method "${method}": ${problem}`);
    }
    // One method with an account is enough to save, even if others have none. Their orders are
    // then held back one by one in buildOrderEntry until an account is chosen.
    if (methods.length === 0 && readId(mapping.default_receipt_account_id) === null)
      errors.push(
        'Choose where payments land — either an account for each payment method your store uses, or a default such as Undeposited Funds. Without one, no order can be recorded.',
      );
    refuseTaxAsIncome(toolkit);
    // Only a warning: buildOrderEntry books shipping on the sales account anyway when no shipping
    // account is chosen.
    if (same('sales_account_id', 'shipping_income_account_id'))
      warnings.push(
        'Product sales and shipping income point at the same account, so you will not be able to separate them on reports.',
      );
  },
  dynamicFields,
});

/**
 * Pairs of method and account, without the fields left blank: { stripe: 12, cod: '' } gives just
 * ["stripe", 12]. An empty choice therefore neither fails the type check nor counts as a place
 * where payments land.
 */
const methodAccounts = (mapping: AccountMapping) =>
  Object.entries(fieldsOf(mapping.method_accounts)).filter(([, accountId]) => accountId !== null && accountId !== '');

export interface PaymentGateway {
  id: string;
  title: string | null;
}

/** One field for each way to pay that the shop offers, or that its orders have used. */
async function dynamicFields(companyId: number): Promise<MappingField[]> {
  // Only the newest active connection counts. Without one there are no methods to ask about, and
  // the form shows the fixed fields alone.
  const { rows } = await database.query<{ id: number; settings: Record<string, unknown> }>(
    `SELECT id, settings FROM integration_connections
     WHERE company_id = $1 AND provider_slug = 'woocommerce' AND status = 'active' ORDER BY id DESC LIMIT 1`,
    [companyId],
  );
  const [connection] = rows;
  if (!connection) return [];
  const registered = listOf<PaymentGateway>(connection.settings.payment_gateways);
  const gateways = new Map<string, string>();
  // The shop's own list goes first, and the first entry of a key wins, so its titles take
  // precedence over those found on orders. Orders add methods that the list doesn't have.
  for (const { id, title } of [...registered, ...(await gatewaysSeenInEvents(connection.id))]) {
    // Lower case, because normalizeOrder lowers the payment method too and receiptAccountFor looks
    // it up by that key. "Stripe" and "stripe" would otherwise give two fields, one of which no
    // order could ever match.
    const key = String(id ?? '').toLowerCase();
    if (key && !gateways.has(key)) gateways.set(key, title || String(id));
  }
  // The dot in the field name ties the value to one key of method_accounts, where methodAccounts
  // and receiptAccountFor read it.
  return [...gateways].map(([id, title]) => ({
    field: `method_accounts.${id}`,
    label: `Payments by ${title}${
      DIRECT_GATEWAYS.has(id)
        ? ' (paid to you directly — usually your bank)'
        : ' (usually a clearing account, drained by its payout)'
    }`,
    required: false,
    allowed_types: METHOD_ACCOUNT_TYPES,
    group: 'Where money from each payment method lands',
  }));
}

/** Goes from one method to the next along their index: a shop has few of them, and hundreds of thousands of orders. */
export async function gatewaysSeenInEvents(connectionId: number): Promise<PaymentGateway[]> {
  // Starts at the smallest method and has each step fetch the smallest one greater than the last.
  // With orders by cod and stripe the rows are cod, stripe and NULL: the NULL ends the recursion,
  // and the outer WHERE removes it. Comparing with '' leaves out events without a method, such as
  // refunds without an order. The title is taken from one event of that method.
  const { rows } = await database.query<PaymentGateway>(
    `WITH RECURSIVE seen AS (
       SELECT min(payload #>> '{order,payment_method}') AS id FROM integration_events
       WHERE connection_id = $1 AND payload #>> '{order,payment_method}' > ''
       UNION ALL
       SELECT (
         SELECT min(payload #>> '{order,payment_method}') FROM integration_events
         WHERE connection_id = $1 AND payload #>> '{order,payment_method}' > ''
           AND payload #>> '{order,payment_method}' > seen.id
       ) FROM seen WHERE seen.id IS NOT NULL
     )
     SELECT id, (
       SELECT payload #>> '{order,payment_method_title}' FROM integration_events
       WHERE connection_id = $1 AND payload #>> '{order,payment_method}' > ''
         AND payload #>> '{order,payment_method}' = seen.id LIMIT 1
     ) AS title
     FROM seen WHERE id IS NOT NULL`,
    [connectionId],
  );
  return rows;
}
