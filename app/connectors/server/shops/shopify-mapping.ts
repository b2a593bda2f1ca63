// Accounts for a Shopify store. What its customers pay waits in clearing for Shopify's payouts.
import { anyOf, makeMappingModule } from '../mapping/mapping-module.ts';
import { bankNames, costs, income, owed } from './shop-accounts.ts';

/**
 * The types in `fieldTypes` and those handed to `pick` in `suggest` are written twice. A change to
 * one needs the other, or a suggestion could have a type that its field doesn't list.
 */
export const shopifyMapping = makeMappingModule({
  slug: 'shopify',
  noun: 'Shopify orders',
  fieldTypes: {
    sales_account_id: income,
    shipping_income_account_id: income,
    discount_account_id: ['Income', 'Other Income', 'Expense'],
    tax_payable_account_id: owed,
    fee_expense_account_id: costs,
    clearing_account_id: ['Other Current Asset', 'Bank'],
    deposit_account_id: ['Bank'],
  },
  fieldLabels: {
    sales_account_id: 'Product sales',
    shipping_income_account_id: 'Shipping charged to customers',
    discount_account_id: 'Discounts given',
    tax_payable_account_id: 'Sales tax collected',
    fee_expense_account_id: 'Shopify processing fees',
    clearing_account_id: 'Shopify clearing account',
    deposit_account_id: 'Bank account payouts land in',
  },
  // Shipping, discounts and tax may stay empty: `buildOrderEntry` then books shipping and
  // discounted goods to sales, and refuses an order that has tax. The four named here are read by
  // the builders with `!`, so they must be set.
  requiredFields: () => ['sales_account_id', 'clearing_account_id', 'fee_expense_account_id', 'deposit_account_id'],
  hint: 'When a payout of Shopify shows up in your bank feed, accept it to the clearing account. What remains there are its fees.',
  suggest: (pick) => ({
    sales_account_id: pick(
      income,
      [
        anyOf('online', 'shopify', 'ecommerce', 'e-commerce'),
        anyOf('product', 'merchandise'),
        anyOf('sales', 'revenue'),
      ],
      true,
    ),
    shipping_income_account_id: pick(income, [anyOf('shipping', 'freight', 'delivery')]),
    discount_account_id: pick(['Income', 'Other Income', 'Expense'], [anyOf('discount', 'promotion')]),
    tax_payable_account_id: pick(owed, [anyOf('sales tax'), anyOf('tax payable')]),
    fee_expense_account_id: pick(
      costs,
      [anyOf('merchant', 'processing fee', 'payment fee'), anyOf('bank charge', 'bank fee'), anyOf('fee')],
      true,
    ),
    clearing_account_id: pick(
      ['Other Current Asset', 'Bank'],
      [anyOf('clearing', 'undeposited', 'shopify', 'in transit')],
    ),
    deposit_account_id: pick(['Bank'], bankNames, true),
  }),
  // With one account for both, the payout of 135.00 after 5.00 of fees would add 135.00 and take
  // 140.00 from the same place, leaving no trace of the transfer.
  validateExtra: (_mapping, _answers, { errors, warnings, same }) => {
    if (same('clearing_account_id', 'deposit_account_id'))
      errors.push(
        'The clearing account and the bank account must be different. Orders land in clearing, and the payout moves that money into the bank — using one account for both cancels out and hides errors.',
      );
    // This doesn't block saving, since entries still balance: shipping falls back to the sales
    // account anyway where none is chosen.
    if (same('sales_account_id', 'shipping_income_account_id'))
      warnings.push(
        'Product sales and shipping income point at the same account, so you will not be able to separate them on reports.',
      );
  },
});
