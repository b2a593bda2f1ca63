// Accounts for sales at the counter. Cards wait in clearing for Square's payouts; cash never passes through Square.
import type { AccountType } from '../../../frame/common/account-types.ts';
import { anyOf, makeMappingModule } from '../mapping/mapping-module.ts';
import { bankNames, costs, income, owed, refuseTaxAsIncome, taxNames } from './shop-accounts.ts';

/**
 * Used both for the types the cash field accepts and for the types its suggestion searches, so a
 * suggested cash account can't be of a type the field refuses.
 */
const money: readonly AccountType[] = ['Bank', 'Other Current Asset'];

/**
 * The keys are the names under which the builders of orders, refunds and payouts look up accounts,
 * so a key renamed here must change there too. The labels for cash, sales tax, tips and "Other"
 * tenders stand again, word for word, in the refusals of square-sales.ts; change both together.
 */
export const squareMapping = makeMappingModule({
  slug: 'square',
  noun: 'Square sales',
  fieldTypes: {
    sales_account_id: income,
    clearing_account_id: ['Other Current Asset'],
    deposit_account_id: ['Bank'],
    fee_expense_account_id: costs,
    cash_account_id: money,
    tax_payable_account_id: owed,
    tip_account_id: ['Other Current Liability', 'Income', 'Other Income'],
    service_charge_account_id: ['Income', 'Other Income', 'Other Current Liability'],
    discount_account_id: ['Income', 'Other Income', 'Expense'],
    external_tender_account_id: money,
    refund_adjustment_account_id: ['Income', 'Other Income', 'Expense'],
  },
  fieldLabels: {
    sales_account_id: 'Sales',
    clearing_account_id: 'Square clearing account (card sales awaiting payout)',
    deposit_account_id: 'Bank account Square payouts land in',
    fee_expense_account_id: 'Square processing fees',
    cash_account_id: 'Cash on hand (for cash sales)',
    tax_payable_account_id: 'Sales tax collected',
    tip_account_id: 'Tips collected',
    service_charge_account_id: 'Service charges',
    discount_account_id: 'Discounts given',
    external_tender_account_id: 'Payments taken outside Square ("Other" tenders)',
    refund_adjustment_account_id: 'Refunds and allowances (for unitemized refunds)',
  },
  // The builders read these four with a non-null assertion, so dropping one here could let null
  // through as an account. The rest may stay empty: service charges and unitemized refunds then go
  // to sales, discounts just lower sales, and tax, tips, cash or outside payments are refused once
  // they occur.
  requiredFields: () => ['sales_account_id', 'clearing_account_id', 'deposit_account_id', 'fee_expense_account_id'],
  questions: [
    {
      key: 'track_inventory',
      type: 'boolean',
      label: 'Should Square sales update your inventory?',
      help: 'Yes: items sold at Square come off your stock and their cost is posted to Cost of Goods Sold; returned ones come back. Items are matched to Products & Services by SKU, then by name. Choose No if you also enter these sales as invoices in Corvanta Pro, or stock would be reduced twice.',
    },
  ],
  // Outside tenders get no suggestion, and tips are suggested among liabilities only, though the
  // field accepts income as well. The word boundaries matter for short words: without them "tip"
  // would also be found in "multiple", and "cash" in "cashier".
  suggest: (pick) => ({
    sales_account_id: pick(
      income,
      [anyOf('square', 'counter', 'store', 'retail'), anyOf('product', 'merchandise'), anyOf('sales', 'revenue')],
      true,
    ),
    clearing_account_id: pick(['Other Current Asset'], [anyOf('square'), anyOf('clearing', 'in transit')]),
    deposit_account_id: pick(['Bank'], bankNames, true),
    fee_expense_account_id: pick(
      costs,
      [anyOf('square', 'merchant', 'processing fee', 'payment fee'), anyOf('bank charge', 'bank fee'), anyOf('fee')],
      true,
    ),
    cash_account_id: pick(money, [anyOf('cash on hand', 'petty cash', 'cash drawer', 'register'), /\bcash\b/i]),
    tax_payable_account_id: pick(owed, taxNames),
    tip_account_id: pick(['Other Current Liability'], [/\btips?\b/i, anyOf('gratuit')]),
    service_charge_account_id: pick(income, [anyOf('service charge')]),
    discount_account_id: pick(['Income', 'Other Income', 'Expense'], [anyOf('discount', 'promotion')]),
    refund_adjustment_account_id: pick(['Income', 'Other Income', 'Expense'], [anyOf('refund', 'allowance')]),
  }),
  // Problems are pushed, not thrown, so the tax check below still runs after a clash of cash and
  // clearing. The clash matters because a cash sale of 2000 cents would stay on clearing for good.
  validateExtra: (_mapping, _answers, toolkit) => {
    const { errors, same } = toolkit;
    if (same('cash_account_id', 'clearing_account_id'))
      errors.push(
        'The cash account and the clearing account must be different. No payout ever empties clearing of cash, so its balance would never return to zero.',
      );
    refuseTaxAsIncome(toolkit);
  },
});
