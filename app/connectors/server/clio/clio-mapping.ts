// Accounts for what a law firm bills in Clio. Money that belongs to clients has no place among them.
import type { AccountType } from '../../../frame/common/account-types.ts';
import { anyOf, makeMappingModule } from '../mapping/mapping-module.ts';

/**
 * A field that names one of these lists takes an account of any type in it, and `suggest` searches
 * the same list, so it proposes nothing the field itself would not take.
 */
const income: readonly AccountType[] = ['Income', 'Other Income'];
const owed: readonly AccountType[] = ['Other Current Liability', 'Accounts Payable'];
const reductions: readonly AccountType[] = ['Income', 'Other Income', 'Expense'];

export const trustRefusal = (accountName: string) =>
  `"${accountName}" is a client trust account. Client payments on bills are the firm's money and must go to the operating account — recording them in trust would mix client funds with your own.`;

export const clioMapping = makeMappingModule({
  slug: 'clio',
  noun: 'Clio bills',
  fieldTypes: {
    fee_income_account_id: income,
    ar_account_id: ['Accounts Receivable'],
    deposit_account_id: ['Bank'],
    expense_recovery_account_id: income,
    tax_liability_account_id: owed,
    interest_income_account_id: income,
    discount_account_id: reductions,
  },
  fieldLabels: {
    fee_income_account_id: 'Legal fee income',
    ar_account_id: 'Accounts receivable',
    deposit_account_id: 'Operating bank account (client payments — never the trust account)',
    expense_recovery_account_id: 'Disbursements recovered from clients',
    tax_liability_account_id: 'Tax collected on services',
    interest_income_account_id: 'Interest charged on overdue bills',
    discount_account_id: 'Courtesy discounts',
  },
  // The other four fields may stay empty. A bill with tax but no tax account is then held back as
  // `mapping_incomplete`, while a discount or interest without its own account goes through the
  // fee account.
  requiredFields: () => ['fee_income_account_id', 'ar_account_id', 'deposit_account_id'],
  // Each list of word groups runs from the most telling words to the loosest. Receivables are
  // looked up by `system_account_type` first, so a renamed account is still found, and by the word
  // only when none has that type.
  suggest: (pick, chart) => ({
    fee_income_account_id: pick(
      income,
      [anyOf('legal fee', 'fee income', 'professional fee'), anyOf('fees'), anyOf('revenue', 'income')],
      true,
    ),
    ar_account_id:
      chart.find((account) => account.system_account_type === 'accounts_receivable')?.id ??
      pick(['Accounts Receivable'], [anyOf('receivable')], true),
    deposit_account_id: pick(['Bank'], [anyOf('operating'), anyOf('checking', 'current')], true),
    expense_recovery_account_id: pick(income, [
      anyOf('disbursement', 'recover', 'reimburs', 'cost advanced', 'client cost'),
    ]),
    tax_liability_account_id: pick(owed, [anyOf('sales tax'), anyOf('gst', 'hst', 'vat'), anyOf('tax payable')]),
    interest_income_account_id: pick(income, [anyOf('interest')]),
    discount_account_id: pick(reductions, [anyOf('discount', 'courtesy', 'write.?off')]),
  }),
  trustRefusal,
  validateExtra: (_mapping, _answers, { errors, warnings, same }) => {
    // With 8 of tax on a bill of 100, a shared account would show 108 of income, though 8 of it is
    // owed.
    if (same('fee_income_account_id', 'tax_liability_account_id'))
      errors.push('Tax must not point at a revenue account. Tax you collect is money you owe, not income.');
    // A payment of 300 adds 300 to the bank and takes 300 from receivables. On one account the two
    // make 0.
    if (same('ar_account_id', 'deposit_account_id'))
      errors.push(
        'Accounts receivable and the operating bank account must be different, or a payment would cancel itself out and the bill would still look unpaid.',
      );
    // This is a warning because the total stays right: 60 in fees and 40 recovered still make 100
    // of income, and only the split is lost.
    if (same('fee_income_account_id', 'expense_recovery_account_id'))
      warnings.push('Fees and recovered disbursements point at the same account, so your P&L will not separate them.');
  },
});
