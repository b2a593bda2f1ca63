// Which line of a return an account seems to belong to, by its type and name. These are suggestions: people confirm them.
import { expenseTypes, incomeTypes, isIncomeStatementType } from '../../../ledger/common/account-types.ts';
import type { ReturnForm } from './official-lines.ts';
import { lineOnReturn, suitsLine, type TaxForm, type TaxLine, taxLineKey } from './tax-lines.ts';

/**
 * The columns of an account that matching needs. Type and name decide the suggestion; tax_line
 * tells whether one is needed at all.
 */
export interface MatchedAccount {
  id: number;
  account_name: string;
  account_type: string;
  tax_line: string | null;
}

/** An account with the line that is proposed for it. */
export interface LineSuggestion {
  /**
   * The id of a MatchedAccount. suggestLines also takes this shape in, and there tax_line is a
   * line of Schedule C.
   */
  account_id: number;
  tax_line: string;
}

/**
 * Pairs in order of precedence. The expressions are shared constants and must not get the g flag:
 * test() would then remember its position and miss names on later calls.
 */
type Patterns<Result> = readonly (readonly [RegExp, Result])[];

/**
 * Undefined means that no pattern fits. A pattern that fits can itself carry null, for "known, but
 * without a line", and matchScheduleCLine needs that difference for income.
 */
const firstMatch = <Result>(patterns: Patterns<Result>, name: string): Result | undefined =>
  patterns.find(([pattern]) => pattern.test(name))?.[1];

/**
 * Used twice: to find the line of an account on Schedule C, and in holdsMeals to recognize such
 * accounts on the other returns.
 */
const meals = /\bmeals?\b/i;
/**
 * "Gain" or "loss" has to come before the word for the sale, as in "Gain on Sale of Equipment".
 */
const soldAssets = /\b(gain|loss)\b.*\b(sale|sold|disposal|disposition)\b/i;

/** Only half of what such an account holds is deducted. Schedule C has a line for them, on which any account may stand. */
export const holdsMeals = (accountName: string, { key, kind }: TaxLine, form: ReturnForm): boolean =>
  form === 'schedule_c' ? key === 'line24b' : kind === 'deductions' && meals.test(accountName);

/** The first that fits counts, so what is special stands before what is general. */
const expenseLines: Patterns<string | null> = [
  [/\b(federal|state|corporate|personal) income tax|\bincome tax(es)?\b/i, null],
  [/\bhome office\b(?! supplies)|\bbusiness use of\b.*\bhome\b/i, 'line30'],
  [/\bgas (and|&) electric|\belectric\w* (and|&) gas\b|\bnatural gas\b/i, 'line25'],
  [/\b(health|medical|dental|vision)\b|\bemployee benefits?\b|\bbenefits\b/i, 'line14'],
  [/\b(pension|retirement|401|profit[- ]sharing|superannuation)/i, 'line19'],
  [/\btax(es)?\b|\blicen[cs]e|\bpermits?\b/i, 'line23'],
  [/\badvert|\bmarketing\b|\bpromotion/i, 'line8'],
  [/\b(contract labou?r|subcontract|contractors?\b|freelance)/i, 'line11'],
  [/\bdepletion\b/i, 'line12'],
  [/\bdepreciation\b|\bsection 179\b/i, 'line13'],
  [/\bamorti[sz]ation\b/i, 'line27a'],
  [/\bmortgage\b/i, 'line16a'],
  [/\binterest\b|\bfinance charges?\b/i, 'line16b'],
  [/\b(equipment|vehicle|machinery|truck|auto|car)s?\b.*\b(rent|lease|leasing|rental)\b/i, 'line20a'],
  [/\b(rent|lease|leasing|rental) (of )?(equipment|vehicles?|machinery)/i, 'line20a'],
  [/\b(rent|lease|leasing|rental)\b/i, 'line20b'],
  [/\binsurance\b/i, 'line15'],
  [/\brepairs?\b|\bmaintenance\b/i, 'line21'],
  [/\b(car|auto|automobile|vehicles?|trucks?|fuel|gas|gasoline|mileage|parking|tolls?)\b/i, 'line9'],
  [/\b(bank|merchant|card|payment|processing|transaction|stripe|paypal|wire)\b.*\b(fees?|charges?)\b/i, 'line27a'],
  [/\bcommissions?\b|\breferral fees?\b/i, 'line10'],
  [/\blegal\b|\battorney|\baccounting\b|\baccountant|\bbookkeep|\bprofessional\b|\bconsult|\baudit\b/i, 'line17'],
  [meals, 'line24b'],
  [/\btravel\b|\blodging\b|\bhotels?\b|\bairfare\b/i, 'line24a'],
  [/\butilit|\belectric|\bwater\b|\bheating\b|\b(tele)?phones?\b|\binternet\b|\bmobile\b/i, 'line25'],
  [/\bwages?\b|\bsalar(y|ies)\b|\bpayroll\b|\bbonus(es)?\b/i, 'line26'],
  [
    /\boffice\b|\bpostage\b|\bshipping supplies\b|\bprinting\b|\bstationery\b|\bsoftware\b|\bsubscriptions?\b/i,
    'line18',
  ],
  [/\bsupplies\b|\bmaterials?\b|\bsmall tools\b/i, 'line22'],
  [
    /\bdues\b|\btraining\b|\beducation\b|\bfreight\b|\bshipping\b|\bdelivery\b|\bbad debts?\b|\bmiscellaneous\b|\bother expenses?\b|\bcharges?\b|\bfees\b/i,
    'line27a',
  ],
];

const incomeLines: Patterns<string | null> = [
  // It has a form of its own.
  [soldAssets, null],
  [/\breturns?\b|\brefunds?\b|\ballowances?\b|\bdiscounts?( given)?$/i, 'line2'],
  [/\binterest\b|\bdividends?\b|\broyalt|\bgain\b|\bother income\b/i, 'line6'],
];

/** The line of Schedule C for an account of income or expenses. Null where neither type nor name tells. */
export function matchScheduleCLine(accountType: string, accountName: string): string | null {
  if (accountType === 'Cost of Goods Sold') return 'line4';
  if (incomeTypes.includes(accountType)) {
    const line = firstMatch(incomeLines, accountName);
    return line === undefined ? (accountType === 'Income' ? 'line1' : 'line6') : line;
  }
  // Here "no pattern" and "no line" both end as null. An expense with an unknown name isn't put on
  // a line for other expenses, so that a person looks at it.
  return expenseTypes.includes(accountType) ? (firstMatch(expenseLines, accountName) ?? null) : null;
}

/**
 * How one return departs from Schedule C. Its lines are written without the form's prefix, which
 * resultLineOf adds.
 */
interface Crosswalk {
  /** By name, before the table is asked. "Interest" is earned or paid. */
  income: Patterns<string>;
  /**
   * Asked for accounts whose type is not one of income. What fits here wins over the line that
   * Schedule C would lead to.
   */
  expenses: Patterns<string>;
  /** By the lines of Schedule C. */
  lines: Record<string, string>;
  /** For whatever other expenses there are. */
  otherExpenses: string;
}

/**
 * The person comes first, then the pay: "Officer Salaries" fits. Schedule C would treat such an
 * account as ordinary wages, so the returns with a line for officers have to ask this before their
 * table.
 */
const officers = /\b(officer|shareholder|director|executive)s?'?\b.*\b(compensation|salar|wages?|pay)/i;
/**
 * Asked only for income. An expense called "Interest" or "Rent" gets its line by way of Schedule
 * C.
 */
const [interest, dividends, rents, royalties] = [/\binterest\b/i, /\bdividend/i, /\brent(al|s)?\b/i, /\broyalt/i];
const badDebts = /\bbad debts?\b/i;
const charity = /\bcharit|\bdonations?\b|\bcontributions? (made|paid|expense)/i;
/**
 * "Non-cash Charitable Contributions" fits charity as well, so noncash stands before it wherever a
 * return has both.
 */
const [noncash, penalties] = [/\b(non-?cash|in-?kind)\b/i, /\bpenalt|\bfines?\b|\bnon-?deductible\b/i];
const [stateTax, incomeTax] = [/\b(state|franchise)\b.*\btax(es)?\b/i, /\bincome tax(es)?\b/i];
/**
 * Has to be asked before interest: "Tax-Exempt Interest" fits both.
 */
const taxExempt = /\btax-exempt\b|\bmunicipal\b/i;
/**
 * Takes either order, "Capital Gains" or "Gain on Securities". "Gain on Sale of Investments" also
 * fits soldAssets, so this one is asked first.
 */
const soldInvestments =
  /\b(capital|investments?|securities|stocks?|shares)\b.*\bgains?\b|\bgains?\b.*\b(investments?|securities|stocks?|shares)\b/i;
/**
 * "Short-Term Capital Gain" fits soldInvestments too, so this stands before it on the returns that
 * keep the two apart.
 */
const shortTerm = /\bshort[- ]term\b.*\bgains?\b/i;

const crosswalks: Partial<Record<ReturnForm, Crosswalk>> = {
  f1120s: {
    income: [
      [taxExempt, 'k16a'],
      [shortTerm, 'k7'],
      [soldInvestments, 'k8a'],
      [soldAssets, 'line4'],
      [interest, 'k4'],
      [dividends, 'k5a'],
      [rents, 'k2'],
      [royalties, 'k6'],
    ],
    expenses: [
      [stateTax, 'line12'],
      [officers, 'line7'],
      [noncash, 'k12b'],
      [charity, 'k12a'],
      [penalties, 'k16c'],
      [badDebts, 'line10'],
    ],
    lines: {
      line1: 'line1a',
      line2: 'line1b',
      line4: 'line2',
      line6: 'line5',
      line8: 'line16',
      line12: 'line15',
      line13: 'line14',
      line14: 'line18',
      line16a: 'line13',
      line16b: 'line13',
      line19: 'line17',
      line20a: 'line11',
      line20b: 'line11',
      line21: 'line9',
      line23: 'line12',
      line26: 'line8',
    },
    otherExpenses: 'line20',
  },
  f1120: {
    income: [
      [taxExempt, 'm7'],
      [soldInvestments, 'line8'],
      [soldAssets, 'line9'],
      [interest, 'line5'],
      [dividends, 'line4'],
      [rents, 'line6'],
      [royalties, 'line7'],
    ],
    expenses: [
      [stateTax, 'line17'],
      [incomeTax, 'm2'],
      [penalties, 'm5'],
      [officers, 'line12'],
      [charity, 'line19'],
      [badDebts, 'line15'],
    ],
    lines: {
      line1: 'line1a',
      line2: 'line1b',
      line4: 'line2',
      line6: 'line10',
      line8: 'line22',
      line12: 'line21',
      line13: 'line20',
      line14: 'line24',
      line16a: 'line18',
      line16b: 'line18',
      line19: 'line23',
      line20a: 'line16',
      line20b: 'line16',
      line21: 'line14',
      line23: 'line17',
      line26: 'line13',
    },
    otherExpenses: 'line26',
  },
  f1065: {
    income: [
      [taxExempt, 'k18a'],
      [shortTerm, 'k8'],
      [soldInvestments, 'k9a'],
      [soldAssets, 'line6'],
      [interest, 'k5'],
      [dividends, 'k6a'],
      [rents, 'k2'],
      [royalties, 'k7'],
    ],
    expenses: [
      [stateTax, 'line14'],
      [/\bguaranteed payments?\b/i, 'line10'],
      [noncash, 'k13b'],
      [charity, 'k13a'],
      [penalties, 'k18c'],
      [badDebts, 'line12'],
    ],
    lines: {
      line1: 'line1a',
      line2: 'line1b',
      line4: 'line2',
      line6: 'line7',
      line12: 'line17',
      line13: 'line16a',
      line14: 'line19',
      line16a: 'line15',
      line16b: 'line15',
      line19: 'line18',
      line20a: 'line13',
      line20b: 'line13',
      line21: 'line11',
      line23: 'line14',
      line26: 'line9',
    },
    otherExpenses: 'line21',
  },
  f990: {
    income: [
      [soldInvestments, 'viii7a'],
      [soldAssets, 'viii7a'],
      [/\bmember(ship)? (dues|fees)\b/i, 'viii1b'],
      [/\bgovernment\b/i, 'viii1e'],
      [/\b(fundraising|special) events?\b/i, 'viii8a'],
      [/\b(grants?|contributions?|donations?|gifts?|bequests?|pledges)\b/i, 'viii1f'],
      [interest, 'viii3'],
      [/\bdividend|\binvestment/i, 'viii3'],
      [rents, 'viii6a'],
      [royalties, 'viii5'],
      [/\btickets?\b/i, 'viii2'],
      [/\bsales?\b|\bmerchandise\b|\bgoods\b|\b(gift|book|thrift) ?(shop|store)\b/i, 'viii10a'],
    ],
    expenses: [
      [/\b(fundraising|special) events?\b/i, 'viii8b'],
      [/\b(grants?|scholarships?|assistance)\b/i, 'ix1'],
      [charity, 'ix1'],
      [officers, 'ix5'],
      [/\bpayroll tax/i, 'ix10'],
      [/\baccounting\b|\baudit\b|\bbookkeep/i, 'ix11c'],
      [/\blegal\b|\battorney/i, 'ix11b'],
      [/\bsoftware\b|\binformation technology\b|\binternet\b|\bwebsite\b/i, 'ix14'],
      [/\bconferences?\b|\bmeetings?\b/i, 'ix19'],
      [/\b(tele)?phones?\b|\bmobile\b|\b(bank|merchant|card|processing)\b.*\b(fees?|charges?)\b/i, 'ix13'],
      [penalties, 'ix24'],
      [incomeTax, 'ix24'],
    ],
    lines: {
      line1: 'viii2',
      line2: 'viii2',
      line4: 'viii10b',
      line6: 'viii11',
      line8: 'ix12',
      line9: 'ix17',
      line11: 'ix11g',
      line12: 'ix22',
      line13: 'ix22',
      line14: 'ix9',
      line15: 'ix23',
      line16a: 'ix20',
      line16b: 'ix20',
      line17: 'ix11g',
      line18: 'ix13',
      line19: 'ix8',
      line20a: 'ix13',
      line20b: 'ix16',
      line22: 'ix13',
      line24a: 'ix17',
      line25: 'ix16',
      line26: 'ix7',
    },
    otherExpenses: 'ix24',
  },
};

/**
 * The line of an account of income or expenses on any return, or null. Other returns ask for more than Schedule C, so their
 * own names come first, also where that knows none.
 */
function resultLineOf(
  form: ReturnForm,
  { account_type: type, account_name: name }: MatchedAccount,
  scheduleCLine: string | null,
): string | null {
  const crosswalk = crosswalks[form];
  if (!crosswalk) return scheduleCLine;
  const isIncome = incomeTypes.includes(type);
  // "Rent" comes with line20b, which for Form 1120-S becomes line11. Travel comes with line24a,
  // which the table lacks, so it becomes line20. Income without an entry stays null, as it must
  // not land among the expenses. Without a line of Schedule C there is no usual line either.
  const usual = scheduleCLine && (crosswalk.lines[scheduleCLine] ?? (isIncome ? null : crosswalk.otherExpenses));
  const line = firstMatch(isIncome ? crosswalk.income : crosswalk.expenses, name) ?? usual;
  return line && taxLineKey(form, line);
}

/** What kind of thing an account of the balance sheet holds, with its lines on Forms 1120-S, 1120, 1065 and 990. */
export const BS_LINES = {
  cash: ['schl1', 'schl1', 'schl1', 'x1'],
  savings: ['schl1', 'schl1', 'schl1', 'x2'],
  ar: ['schl2a', 'schl2a', 'schl2a', 'x4'],
  pledges: ['schl2a', 'schl2a', 'schl2a', 'x3'],
  allowance: ['schl2b', 'schl2b', 'schl2b', 'x4'],
  inventory: ['schl3', 'schl3', 'schl3', 'x8'],
  prepaid: ['schl6', 'schl6', 'schl6', 'x9'],
  other_current_asset: ['schl6', 'schl6', 'schl6', 'x15'],
  loans_to_owners: ['schl7', 'schl7', 'schl7a', 'x5'],
  investments: ['schl9', 'schl9', 'schl8', 'x12'],
  depreciable: ['schl10a', 'schl10a', 'schl9a', 'x10a'],
  accum_depr: ['schl10b', 'schl10b', 'schl9b', 'x10b'],
  land: ['schl12', 'schl12', 'schl11', 'x10a'],
  intangible: ['schl13a', 'schl13a', 'schl12a', 'x14'],
  accum_amort: ['schl13b', 'schl13b', 'schl12b', 'x14'],
  other_assets: ['schl14', 'schl14', 'schl13', 'x15'],
  mortgage_loans: ['schl8', 'schl8', 'schl7b', 'x7'],
  notes_receivable: ['schl14', 'schl14', 'schl13', 'x7'],
  ap: ['schl16', 'schl16', 'schl15', 'x17'],
  accrued: ['schl18', 'schl18', 'schl17', 'x17'],
  grants_payable: ['schl18', 'schl18', 'schl17', 'x18'],
  deferred_revenue: ['schl18', 'schl18', 'schl17', 'x19'],
  short_notes: ['schl17', 'schl17', 'schl16', 'x24'],
  other_current_liab: ['schl18', 'schl18', 'schl17', 'x25'],
  loans_from_owners: ['schl19', 'schl19', 'schl19a', 'x22'],
  long_notes: ['schl20', 'schl20', 'schl19b', 'x23'],
  other_liab: ['schl21', 'schl21', 'schl20', 'x25'],
  capital_stock: ['schl22', 'schl22b', 'schl21', 'x27'],
  preferred_stock: ['schl22', 'schl22a', 'schl21', 'x27'],
  apic: ['schl23', 'schl23', 'schl21', 'x27'],
  equity_other: ['schl24', 'schl25', 'schl21', 'x27'],
  net_assets_with: ['schl24', 'schl25', 'schl21', 'x28'],
  treasury: ['schl26', 'schl27', 'schl21', 'x27'],
} as const;

/**
 * Taken from the table, so a new category needs its four lines there before the functions below
 * can return it.
 */
export type BalanceCategory = keyof typeof BS_LINES;

/**
 * In the order of the columns of BS_LINES. If one order changes without the other, accounts land
 * on lines of another return.
 */
const formsWithBalanceSheet: readonly ReturnForm[] = ['f1120s', 'f1120', 'f1065', 'f990'];

/** Null on Schedule C, which has no balance sheet. */
export function balanceSheetLine(form: ReturnForm, category: BalanceCategory): string | null {
  // For Schedule C indexOf gives -1, and reading that index gives undefined, which ends as null.
  // For Form 990 it gives 3, so 'savings' leads to x2.
  const line = BS_LINES[category][formsWithBalanceSheet.indexOf(form)];
  return line ? taxLineKey(form, line) : null;
}

/**
 * Asked of loans and liabilities, where a match means money that the company owes to its owners.
 * The place of the word in the name doesn't matter.
 */
const owners = /\b(shareholder|stockholder|officer|owner|partner|member|director)s?\b/i;
/**
 * Many names fit several patterns, so the order decides. "Accumulated Amortization of Goodwill"
 * has to meet accum_amort before intangible, and "Grants Receivable" or "Notes Receivable" their
 * own patterns before the general "receivable" at the end.
 */
const assetNames: Patterns<BalanceCategory> = [
  [/\baccum\w*\.? *amort/i, 'accum_amort'],
  [/\baccum\w*\.? *(depr|depletion)/i, 'accum_depr'],
  [/\ballowance\b|\bdoubtful\b/i, 'allowance'],
  [/\b(pledges?|grants?)\b.*\breceivable\b/i, 'pledges'],
  [
    /\b(loans?|due|advances?|receivable)\b.*\b(shareholder|stockholder|officer|owner|partner|member|director)s?\b/i,
    'loans_to_owners',
  ],
  [/\bmortgage/i, 'mortgage_loans'],
  [/\b(notes?|loans?)\b/i, 'notes_receivable'],
  [/\bundeposited\b|\bpetty cash\b|\bcash\b|\bclearing\b/i, 'cash'],
  [/\binventor/i, 'inventory'],
  [/\bprepaid\b|\bprepayment/i, 'prepaid'],
  [/\binvestments?\b|\bsecurities\b|\bstocks\b/i, 'investments'],
  [/\bgoodwill\b|\bintangible|\bpatents?\b|\btrademarks?\b|\bcopyrights?\b|\bfranchise/i, 'intangible'],
  [/\breceivable\b/i, 'ar'],
];
/**
 * Only for other current liabilities whose name doesn't point to an owner. "Customer Deposits"
 * becomes deferred revenue and "Sales Tax Payable" accrued; a name that fits nothing becomes
 * other_current_liab.
 */
const liabilityNames: Patterns<BalanceCategory> = [
  [/\bgrants?\b.*\bpayable\b/i, 'grants_payable'],
  [/\bdeferred\b|\bunearned\b|\bcustomer (deposits?|prepayments?)|\bgift (cards?|certificates?)/i, 'deferred_revenue'],
  [/\b(tax(es)?|payroll|wages?|salar(y|ies)|accrued|withh\w+|benefits?|tips?)\b/i, 'accrued'],
  [/\b(notes?|loans?|line of credit)\b/i, 'short_notes'],
];
/**
 * "Paid-in Capital, Common Stock" fits two patterns and counts as apic because that one stands
 * first. "Retained Earnings" fits none and becomes equity_other.
 */
const equityNames: Patterns<BalanceCategory> = [
  [/\btreasury\b/i, 'treasury'],
  [/\bpreferred\b/i, 'preferred_stock'],
  [/\bpaid[- ]in\b/i, 'apic'],
  [/\b(without|no) donor restrictions?\b|\bunrestricted\b/i, 'equity_other'],
  [/\bwith donor restrictions?\b|\brestricted\b|\bendowment\b/i, 'net_assets_with'],
  [/\b(common|capital) (stock|shares)\b|\bshare capital\b/i, 'capital_stock'],
];

/** Accounts of older versions carry plural forms of the types. */
const categoriesOfTypes: Record<string, (name: string) => BalanceCategory> = {
  // The difference shows only on Form 990, with x1 and x2. The other returns have one line for
  // both.
  Bank: (name) => (/\bsavings?\b|\bmoney market\b|\bdeposit certificate|\bCDs?\b/i.test(name) ? 'savings' : 'cash'),
  'Accounts Receivable': (name) => {
    // Only these two categories override the type. "Loans Receivable" would be notes_receivable by
    // its name, but under this type it stays 'ar'.
    const category = firstMatch(assetNames, name);
    return category === 'allowance' || category === 'pledges' ? category : 'ar';
  },
  Inventory: () => 'inventory',
  Prepayment: () => 'prepaid',
  'Other Current Asset': (name) => firstMatch(assetNames, name) ?? 'other_current_asset',
  'Fixed Asset': (name) => {
    // "Land" alone is land. "Land Improvements" and "Land and Buildings" go on and end as
    // depreciable.
    if (/\bland\b(?! improvement)/i.test(name) && !/\bbuildings?\b/i.test(name)) return 'land';
    // A name may hold a word meant for other types of asset: "Inventory Scanner" gives
    // 'inventory', which is ignored here, so the scanner stays depreciable.
    const category = firstMatch(assetNames, name);
    return category && ['accum_amort', 'accum_depr', 'intangible'].includes(category) ? category : 'depreciable';
  },
  'Other Asset': (name) => firstMatch(assetNames, name) ?? 'other_assets',
  'Accounts Payable': () => 'ap',
  'Credit Card': () => 'accrued',
  'Line of Credit': () => 'short_notes',
  // The owner is asked for first, so "Shareholder Loan, Short-Term" stays with the loans from
  // owners. "Current Portion of Bank Loan" is short_notes, and a loan that says nothing about its
  // term counts as long.
  Loan: (name) =>
    owners.test(name) ? 'loans_from_owners' : /\bshort\b|\bcurrent\b/i.test(name) ? 'short_notes' : 'long_notes',
  'Other Current Liability': (name) =>
    owners.test(name) ? 'loans_from_owners' : (firstMatch(liabilityNames, name) ?? 'other_current_liab'),
  'Long-Term Liability': (name) => {
    if (owners.test(name)) return 'loans_from_owners';
    // "Equipment Lease" counts as long_notes, whereas "Asset Retirement Obligation" fits no word
    // and becomes other_liab.
    return /\b(notes?|loans?|mortgages?|bonds?|lease|financing)\b/i.test(name) ? 'long_notes' : 'other_liab';
  },
  // What no pattern knows still gets a category, so an account of type Equity is never without
  // one.
  Equity: (name) => firstMatch(equityNames, name) ?? 'equity_other',
};

/**
 * Leads plural types to the keys of categoriesOfTypes. A value that isn't a key there would leave
 * its accounts without a category.
 */
const formerTypes: Record<string, string> = {
  'Current Assets': 'Other Current Asset',
  'Fixed Assets': 'Fixed Asset',
  'Current Liabilities': 'Other Current Liability',
  'Long-term Liabilities': 'Long-Term Liability',
  'Long Term Liabilities': 'Long-Term Liability',
};

/** Null for types that nobody knows, and for income and expenses. */
export function classifyBalanceAccount(accountType: string, accountName: string): BalanceCategory | null {
  // "Delivery Van" of type "Fixed Assets" is looked up as "Fixed Asset" and becomes depreciable. A
  // type in neither table gives undefined, the call is skipped, and the result is null.
  return categoriesOfTypes[formerTypes[accountType] ?? accountType]?.(accountName) ?? null;
}

/** A line for each account that has none on this return and whose type or name tells where it belongs. */
export function suggestLines(
  form: TaxForm,
  accounts: readonly MatchedAccount[],
  matches: readonly LineSuggestion[],
): LineSuggestion[] {
  // Lines of Schedule C by account, found beforehand. If an account occurs twice, the later entry
  // counts.
  const matched = new Map(matches.map((match) => [match.account_id, match.tax_line]));
  return accounts.flatMap((account) => {
    // An account that already has its line on this return is left out, so a suggestion can't
    // replace what people chose.
    if (lineOnReturn(account, form)) return [];
    const { id, account_name: name, account_type: type } = account;
    // Only income and expenses need the match from Schedule C. Accounts of the balance sheet are
    // placed by type and name alone, so `matches` needs no entry for them.
    const key = isIncomeStatementType(type)
      ? resultLineOf(form.key, account, matched.get(id) ?? null)
      : balanceLineOf(form.key, type, name);
    // Looks the key up among the lines of the form that was passed in. Null, or a line that this
    // form doesn't have, finds nothing, and the account gets no suggestion.
    const line = form.lines.find((each) => each.key === key);
    // The line also has to accept the account's type; otherwise the account is left out. For Form
    // 1120-S, "Rent" passes as line20b, then line11, and comes out as 'f1120s:line11'.
    return line && suitsLine(type, line) ? [{ account_id: id, tax_line: line.key }] : [];
  });
}

/**
 * Goes from type and name to a category and from there to the line of the form. Null from either
 * step means no suggestion, which on Schedule C is the case for every such account.
 */
function balanceLineOf(form: ReturnForm, type: string, name: string): string | null {
  const category = classifyBalanceAccount(type, name);
  return category && balanceSheetLine(form, category);
}
