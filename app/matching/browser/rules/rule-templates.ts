// Rules that most companies need, to begin with.
import type { IconName } from '../../../frame/browser/icons.ts';

/**
 * The two expressions do different work. The text in matches is copied into the form, where the
 * user can edit it and it is saved with the rule. The account expression is used only once in the
 * browser, to pick an account by name.
 */
export interface RuleTemplate {
  icon: IconName;
  name: string;
  /** Money out, money in, or either. */
  type: 'withdrawal' | 'deposit' | 'any';
  /** What the bank writes, as an expression. */
  matches: string;
  /** Accounts whose name has one of these words are proposed. */
  account: RegExp;
}

/**
 * The position in this array is what the template buttons pass on. Expressions with \b need
 * String.raw, as \b in an ordinary string is a backspace. The word boundaries keep “rent” from
 * matching inside “current”, both in bank descriptions and in account names such as “Current
 * assets”.
 */
export const ruleTemplates: readonly RuleTemplate[] = [
  {
    icon: 'bank',
    name: 'Bank fees',
    type: 'withdrawal',
    matches: '(service|monthly|maintenance|overdraft|wire) (charge|fee)',
    account: /bank (fee|charge|service)/i,
  },
  {
    icon: 'trend',
    name: 'Interest earned',
    type: 'deposit',
    matches: 'interest (paid|payment|earned|credit)',
    account: /interest (income|earned)/i,
  },
  {
    icon: 'home',
    name: 'Rent',
    type: 'withdrawal',
    matches: String.raw`\b(rent|lease)\b`,
    account: /\b(rent|lease)\b/i,
  },
  {
    icon: 'people',
    name: 'Payroll',
    type: 'withdrawal',
    matches: String.raw`\b(payroll|salar(y|ies)|wages)\b`,
    account: /payroll|salar|wages/i,
  },
  {
    icon: 'info',
    name: 'Utilities',
    type: 'withdrawal',
    matches: String.raw`\b(electric|power|water|gas (co|company)|utilit(y|ies))\b`,
    account: /utilit/i,
  },
  {
    icon: 'phone',
    name: 'Phone, internet',
    type: 'withdrawal',
    matches: String.raw`\b(telecom|wireless|internet|broadband|mobile)\b`,
    account: /phone|internet|communication/i,
  },
  {
    icon: 'lock',
    name: 'Insurance',
    type: 'withdrawal',
    matches: String.raw`\b(insurance|insur|premium)\b`,
    account: /insurance/i,
  },
  {
    icon: 'card',
    name: 'Card sales',
    type: 'deposit',
    matches: '(merchant|card) (deposit|settlement|services)',
    account: /sales|income|revenue/i,
  },
  { icon: 'tax', name: 'Taxes', type: 'any', matches: String.raw`\b(tax|irs|treasury)\b`, account: /tax/i },
];
