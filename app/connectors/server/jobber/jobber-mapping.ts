// Accounts for what a business bills in Jobber. Whether it takes cards through Jobber Payments decides where that money waits.
import type { AccountType } from '../../../frame/common/account-types.ts';
import { anyOf, type MappingModule, makeMappingModule } from '../mapping/mapping-module.ts';

const income: readonly AccountType[] = ['Income', 'Other Income'];
const owed: readonly AccountType[] = ['Other Current Liability', 'Accounts Payable'];
const costs: readonly AccountType[] = ['Expense', 'Cost of Goods Sold'];

/**
 * Needed whatever the answer about card payments is, since each payment without Jobber Payments
 * goes to the bank and every invoice uses the other two.
 */
const always = ['revenue_account_id', 'ar_account_id', 'deposit_account_id'];

/**
 * The module before its saving is adjusted. The exported one below takes everything else from it
 * unchanged.
 */
const described = makeMappingModule({
  slug: 'jobber',
  noun: 'Jobber invoices and payments',
  fieldTypes: {
    revenue_account_id: income,
    ar_account_id: ['Accounts Receivable'],
    deposit_account_id: ['Bank'],
    tax_liability_account_id: owed,
    tip_liability_account_id: ['Other Current Liability', 'Income', 'Other Income'],
    discount_account_id: [...income, 'Expense'],
    clearing_account_id: ['Other Current Asset'],
    fee_expense_account_id: costs,
  },
  fieldLabels: {
    revenue_account_id: 'Revenue from services and jobs',
    ar_account_id: 'Accounts receivable',
    deposit_account_id: 'Bank account that payments and payouts land in',
    tax_liability_account_id: 'Sales tax collected',
    tip_liability_account_id: 'Tips and gratuities collected',
    discount_account_id: 'Discounts given',
    clearing_account_id: 'Jobber Payments clearing (card money awaiting its payout)',
    fee_expense_account_id: 'Jobber Payments processing fees',
  },
  // Only a plain yes adds the two accounts. Tax, tip and discount accounts are not required here:
  // the entry builders refuse a record that has tax or an invoice with tips while their account is
  // missing, and do without a discount account.
  requiredFields: ({ uses_jobber_payments }) =>
    uses_jobber_payments === true ? [...always, 'clearing_account_id', 'fee_expense_account_id'] : always,
  questions: [
    {
      key: 'uses_jobber_payments',
      type: 'boolean',
      required: true,
      label: 'Do you collect card payments through Jobber Payments?',
      help: "Yes: card payments go to a clearing account and Jobber's payouts empty it. No: payments are recorded straight into your bank account. There is no safe default.",
    },
  ],
  // Suggestions can be narrower than the types a role accepts: tips may be mapped to income, but
  // only a liability is suggested. While the question is unanswered, the clearing and fee accounts
  // are suggested too, which is why saving has to drop them after a no.
  suggest: (pick, chart, { uses_jobber_payments }) => ({
    revenue_account_id: pick(
      income,
      [anyOf('service', 'labor', 'labour', 'job'), anyOf('sales', 'revenue', 'income')],
      true,
    ),
    ar_account_id:
      chart.find((account) => account.system_account_type === 'accounts_receivable')?.id ??
      pick(['Accounts Receivable'], [anyOf('receivable')], true),
    deposit_account_id: pick(['Bank'], [anyOf('checking', 'operating', 'current')], true),
    tax_liability_account_id: pick(owed, [anyOf('sales tax'), anyOf('gst', 'hst', 'vat'), anyOf('tax payable')]),
    tip_liability_account_id: pick(['Other Current Liability'], [anyOf('\\btips?\\b', 'gratuit')]),
    discount_account_id: pick([...income, 'Expense'], [anyOf('discount', 'promotion')]),
    // Without card payments no payout would ever empty the one, or bring fees for the other.
    ...(uses_jobber_payments !== false && {
      clearing_account_id: pick(
        ['Other Current Asset'],
        [anyOf('jobber'), anyOf('clearing', 'undeposited', 'in transit')],
      ),
      fee_expense_account_id: pick(
        costs,
        [anyOf('merchant', 'processing fee', 'payment fee'), anyOf('bank charge', 'bank fee'), anyOf('fee')],
        true,
      ),
    }),
  }),
  validateExtra: (_mapping, _answers, { errors, same }) => {
    // With one account for both, a payout's transfer would cancel itself out, and card money would
    // count as being in the bank before it arrived.
    if (same('clearing_account_id', 'deposit_account_id'))
      errors.push(
        'The clearing account and the bank account must be different. Payouts move the money from one to the other.',
      );
    // Collected tax would otherwise raise the income of the business with each taxed invoice.
    if (same('revenue_account_id', 'tax_liability_account_id'))
      errors.push('Sales tax must not point at a revenue account. Tax you collect is money you owe, not income.');
  },
});

/** Whoever takes no cards through Jobber keeps no account that only its payouts would empty, though one was suggested before the answer. */
export const jobberMapping: MappingModule = {
  ...described,
  // The rest pattern builds a new object, so the caller's mapping keeps its two fields. After a
  // no, a payment that did come through Jobber Payments finds no clearing account and is refused
  // by the payment builder, instead of landing in the bank account. Only a plain false drops the
  // accounts; a missing answer keeps them.
  saveMapping: (companyId, mapping, answers, userId) => {
    const { clearing_account_id: _, fee_expense_account_id: __, ...others } = mapping;
    const kept = answers.uses_jobber_payments === false ? others : mapping;
    return described.saveMapping(companyId, kept, answers, userId);
  },
};
