// What accounts of non-profit companies and governments are classified by, on top of their type.
import { HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';

/**
 * Supplies the extra choices that account forms offer under certain reporting standards, and the
 * tests that tell when those choices apply. The tests compare the standard and the account type as
 * exact strings. Callers ask them first and fetch the choices only after a yes. Loading the module
 * also adds two entries to the shared HELP_TIPS.
 */
export type Choices = readonly (readonly [value: string, text: string])[];

interface EquityClassification {
  label: string;
  choices: Choices;
}

const netAssets: EquityClassification = {
  label: 'Net Asset Classification:',
  choices: [
    ['net_assets_without_donor_restrictions', 'Without Donor Restrictions'],
    ['net_assets_with_donor_restrictions_temporary', 'With Donor Restrictions — Temporary'],
    ['net_assets_with_donor_restrictions_permanent', 'With Donor Restrictions — Permanent'],
  ],
};

/**
 * The fund balance and net position values share one list, so a single field holds either kind.
 * Accounts store these values: renaming one would leave accounts saved with the old value outside
 * the list.
 */
const fundBalance: EquityClassification = {
  label: 'Fund Balance Classification:',
  choices: [
    ['fund_balance_nonspendable', 'Fund Balance — Nonspendable'],
    ['fund_balance_restricted', 'Fund Balance — Restricted'],
    ['fund_balance_committed', 'Fund Balance — Committed'],
    ['fund_balance_assigned', 'Fund Balance — Assigned'],
    ['fund_balance_unassigned', 'Fund Balance — Unassigned'],
    ['net_position_capital_assets', 'Net Investment in Capital Assets (proprietary)'],
    ['net_position_restricted', 'Net Position — Restricted (proprietary)'],
    ['net_position_unrestricted', 'Net Position — Unrestricted (proprietary)'],
  ],
};

/**
 * 'none' is a value in its own right, and AccountFields sets it again for types without this
 * classification.
 */
export const functionalClassifications: Choices = [
  ['none', 'Not classified'],
  ['program', 'Program services'],
  ['management_general', 'Management and general'],
  ['fundraising', 'Fundraising'],
];

HELP_TIPS['functional-classification'] = {
  title: 'Functional classification',
  body: 'Non-profit companies report their expenses by purpose: the programs themselves, management and general, and fundraising. The classification decides in which column the account appears.',
};
HELP_TIPS['net-asset-classification'] = {
  title: 'Net asset classification',
  body: 'Net assets are shown by whether donors have restricted their use, for a time or for good.',
};

/**
 * Every standard except 'gasb' gets the net asset choices, so the result doesn't show that they
 * apply; hasEquityClassification answers that.
 */
export function equityClassification(standard: string): EquityClassification {
  return standard === 'gasb' ? fundBalance : netAssets;
}

/**
 * 'fasb_958' with 'Other Expense' gives true, 'gasb' with 'Expense' gives false.
 */
export function hasFunctionalClassification(standard: string, accountType: string): boolean {
  return standard === 'fasb_958' && ['Expense', 'Cost of Goods Sold', 'Other Expense'].includes(accountType);
}

export function hasEquityClassification(standard: string, accountType: string): boolean {
  return (standard === 'fasb_958' || standard === 'gasb') && accountType === 'Equity';
}
