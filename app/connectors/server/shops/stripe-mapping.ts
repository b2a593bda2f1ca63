// Accounts for what a business sells through its own Stripe account, beside the invoices that its payment gateway collects.
import { anyOf, makeMappingModule } from '../mapping/mapping-module.ts';
import { bankNames, costs, income, owed, refuseTaxAsIncome, taxNames } from './shop-accounts.ts';

export const stripeMapping = makeMappingModule({
  slug: 'stripe',
  noun: 'Stripe charges',
  fieldTypes: {
    sales_account_id: income,
    clearing_account_id: ['Other Current Asset'],
    deposit_account_id: ['Bank'],
    fee_expense_account_id: costs,
    tax_payable_account_id: owed,
  },
  fieldLabels: {
    sales_account_id: 'Sales collected through Stripe (website, subscriptions, checkout)',
    clearing_account_id: 'Stripe clearing account (charges awaiting payout)',
    deposit_account_id: 'Bank account Stripe payouts land in',
    fee_expense_account_id: 'Stripe processing fees',
    tax_payable_account_id:
      'Sales tax collected (used when the charge is on a Stripe invoice or Checkout with Stripe Tax)',
  },
  // The tax account stays optional, since not every charge carries tax. The other four are needed
  // by the entries: buildPayoutEntry reads the clearing, deposit and fee accounts with a non-null
  // assertion, so taking one of them off this list would let a null account through there.
  requiredFields: () => ['sales_account_id', 'clearing_account_id', 'deposit_account_id', 'fee_expense_account_id'],
  questions: [
    {
      key: 'track_inventory',
      type: 'boolean',
      required: false,
      label: 'Should Stripe sales update your inventory?',
      help: "Yes: items sold through Stripe Checkout, Payment Links or Stripe invoices come off your stock and their cost is posted to Cost of Goods Sold. Items are matched to Products & Services by the SKU in the Stripe product's metadata, then by name. A bare card charge lists no items, so it moves no stock. Choose No if you also enter these sales as invoices in Corvanta Pro, or stock would be reduced twice.",
    },
  ],
  // Each pick gets the same type list as its field has in fieldTypes, so the two must change
  // together, or a suggestion could be of a type that the field doesn't take. The words go from
  // narrow to wide, such as "stripe" and "subscription" ahead of plain "sales".
  suggest: (pick) => ({
    sales_account_id: pick(
      income,
      [
        anyOf('stripe', 'online', 'web', 'subscription', 'ecommerce', 'e-commerce'),
        anyOf('product', 'service'),
        anyOf('sales', 'revenue'),
      ],
      true,
    ),
    clearing_account_id: pick(
      ['Other Current Asset'],
      [anyOf('stripe'), anyOf('clearing', 'undeposited', 'in transit')],
    ),
    deposit_account_id: pick(['Bank'], bankNames, true),
    fee_expense_account_id: pick(
      costs,
      [anyOf('stripe', 'merchant', 'processing fee', 'payment fee'), anyOf('bank charge', 'bank fee'), anyOf('fee')],
      true,
    ),
    tax_payable_account_id: pick(owed, taxNames),
  }),
  // Returns nothing: problems are pushed onto the errors of the toolkit, and both checks run, so
  // one attempt can report both.
  validateExtra: (_mapping, _answers, toolkit) => {
    const { errors, same } = toolkit;
    // buildPayoutEntry puts the clearing account in the place of the bank to say that a payout was
    // canceled. With one account in both fields, a paid payout would be booked just like a
    // canceled one.
    if (same('clearing_account_id', 'deposit_account_id'))
      errors.push(
        'The clearing account and the bank account must be different. Charges land in clearing, and the Stripe payout moves that money into the bank — using one account for both cancels out and hides errors.',
      );
    refuseTaxAsIncome(toolkit);
  },
});
