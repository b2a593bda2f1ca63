// What a company's record may hold, field by field, for the forms that edit it and the server that stores it.
import { readDecimal } from '../../frame/common/body-columns.ts';
import { isCalendarDate } from '../../frame/common/dates.ts';
import {
  type CheckedBody,
  checkBody,
  fieldsOf,
  hasLength,
  isEmptyField,
  type Rule,
  sanitizeString,
  validateEmail,
  validatePhone,
} from '../../frame/common/field-rules.ts';

/**
 * Both lists must stand above fieldRules, which hands them to choice while the module loads. The
 * functions it calls may stand below, as declarations are hoisted.
 */
const reportingStandards = ['gaap', 'ifrs', 'fasb_958', 'gasb'];
const accountingMethods = ['accrual', 'cash'];

export type CompanyDetails = Partial<Record<CompanyField, unknown>>;
/**
 * Derived from the rules, so a new entry in fieldRules extends both the type and the check.
 */
type CompanyField = keyof typeof fieldRules;

/**
 * Each entry turns a value into a pair: whether it holds, and the message if it doesn't. The keys
 * are also the list of fields that are accepted.
 */
const fieldRules = {
  name: (value: unknown): Rule => [hasLength(value, 1, 255), 'Please enter a company name of at most 255 characters'],
  address: shortText('The address'),
  city: shortText('The city'),
  state: shortText('The state'),
  zip: shortText('The ZIP code'),
  country: shortText('The country'),
  phone: (value: unknown): Rule => [validatePhone(value), 'Please enter a valid phone number'],
  email: (value: unknown): Rule => [validateEmail(value), 'Please enter a valid email address'],
  website: shortText('The website'),
  tax_id: shortText('The tax ID'),
  industry: shortText('The industry'),
  statement_signer_name: shortText('The name of the signer'),
  statement_signer_title: shortText('The title of the signer'),
  fiscal_year_end: (value: unknown): Rule => [isDayOfYear(value), 'The fiscal year end must be a day such as 12-31'],
  formation_date: (value: unknown): Rule => [isCalendarDate(value), 'The formation date must be a calendar date'],
  reporting_standard: choice('The reporting standard', reportingStandards),
  accounting_method: choice('The accounting method', accountingMethods),
  base_currency: (value: unknown): Rule => [
    typeof value === 'string' && /^[A-Z]{3}$/.test(value),
    'The currency must be a code of three letters such as USD',
  ],
  // Only a real boolean passes; the text 'true' does not.
  allow_draft_invoices: (value: unknown): Rule => [
    typeof value === 'boolean',
    'Whether invoices may be drafts must be true or false',
  ],
  default_invoice_status: choice('The status of new invoices', ['draft', 'sent']),
  // Text is accepted as well: '12' passes, 'abc' and '12.5' don't. Whether such an account exists
  // isn't checked here.
  default_income_account_id: (value: unknown): Rule => [
    Number.isInteger(Number(value)),
    'The default income account is not valid',
  ],
  default_var_consideration_constraint_pct: (value: unknown): Rule => [
    isPercentage(value),
    'The percentage that is withheld must be between 0 and 100',
  ],
};

/** The body's known fields, cleaned. An empty field clears what is stored; the name can not be empty. */
export function checkCompanyDetails(body: unknown): CheckedBody<CompanyDetails> {
  const fields = fieldsOf(body);
  const details: CompanyDetails = {};
  const rules: Rule[] = [];
  for (const field of Object.keys(fieldRules) as CompanyField[]) {
    // A field that wasn't sent stays out of the result, unlike one sent empty, which becomes null.
    // Going by the rules rather than the body drops members nobody knows.
    if (!(field in fields)) continue;
    const value = sanitizeString(fields[field]);
    // An empty name is not cleared but goes to its rule, which refuses it for having fewer than
    // one character.
    const clears = isEmptyField(value) && field !== 'name';
    details[field] = clears ? null : value;
    // Rules are gathered for all fields first and judged together at the end. A cleared field
    // needs none, since null would fail most of them.
    if (!clears) rules.push(fieldRules[field](value));
  }
  return checkBody(details, rules);
}

/** 'MM-DD'. The 29th of February stands for the last day of that month. */
function isDayOfYear(value: unknown): boolean {
  // 2024 is a leap year, so '02-29' passes while '02-30' is no date in it.
  return isCalendarDate(`2024-${value}`);
}

function isPercentage(value: unknown): boolean {
  const percent = readDecimal(value, { digits: 5, decimals: 2 });
  // Null has to be ruled out first, because Number(null) is 0 and would lie within the range. Both
  // 0 and 100 are allowed.
  return percent !== null && Number(percent) >= 0 && Number(percent) <= 100;
}

function shortText(what: string): (value: unknown) => Rule {
  return (value) => [hasLength(value, 1, 255), `${what} must be a text of at most 255 characters`];
}

/**
 * The comparison is exact, so 'gaap' passes and 'GAAP' doesn't. The message lists the permitted
 * values.
 */
function choice(what: string, values: string[]): (value: unknown) => Rule {
  return (value) => [values.includes(String(value)), `${what} must be one of ${values.join(', ')}`];
}
