// How the kinds of revenue contracts, obligations and modifications are called and explained.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import type { ContractMethod, ObligationMethod } from '../../common/revenue/contracts.ts';
import type { Treatment, VariableConsideration } from '../../common/revenue/modifications.ts';

/**
 * Keyed by the full set of contract methods, so the type check demands a label and a help text
 * when a method is added.
 */
export const methodTexts: Record<ContractMethod, { label: string; help: string }> = {
  straight_line: {
    label: 'Straight-Line',
    help: 'Revenue recognized evenly over the contract period. Best for SaaS, subscriptions, retainers.',
  },
  milestone: {
    label: 'Milestone',
    help: 'Revenue recognized when specific milestones are completed. Best for project-based work, consulting.',
  },
  percentage_of_completion: {
    label: '% of Completion',
    help: 'Revenue recognized proportional to work completed. Best for construction, long-term engineering.',
  },
  usage_based: {
    label: 'Usage-Based',
    help: 'Revenue recognized based on actual usage/consumption. Best for API fees, metered billing, royalties.',
  },
};

/** The label behind a dot in the method's colour. */
export function methodTemplate(method: ContractMethod): TemplateResult {
  // A method without an entry is shown under its raw name instead of breaking the row.
  return html`<span class="status revenue-${method}">${methodTexts[method]?.label ?? method}</span>`;
}

/**
 * The first text completes a `status-…` class and decides the look, the second is what people
 * read. The two need not resemble each other: "completed" has the look "pending".
 */
const statuses: Record<string, [look: string, text: string]> = {
  draft: ['draft', 'Draft'],
  active: ['paid', 'Active'],
  completed: ['pending', 'Completed'],
  paused: ['soon', 'Paused'],
  cancelled: ['refused', 'Cancelled'],
};

/**
 * Pairs of status and text without the look, in the order of the table above.
 */
export const contractStatusNames = Object.entries(statuses).map(([status, [, text]]) => [status, text] as const);

export function contractStatus(status: string): TemplateResult {
  // An unknown status such as "archived" is shown under that raw word with the look "void".
  const [look, text] = statuses[status] ?? ['void', status];
  return html`<span class="status status-${look}">${text}</span>`;
}

/**
 * Obligations have their own method keys: "ratable" and "percent_complete" here, "straight_line"
 * and "percentage_of_completion" for contracts. The two sets of names are not interchangeable.
 */
export const obligationMethodNames: Record<ObligationMethod, string> = {
  ratable: 'Evenly over time',
  point_in_time: 'On delivery',
  milestone: 'By milestones',
  percent_complete: 'By completion',
  usage_based: 'By usage',
};

export const treatmentNames: Record<Treatment, string> = {
  prospective: 'From now on',
  cumulative_catchup: 'Catch up at once',
  separate_contract: 'Separate contract',
};

export const considerationNames: Record<VariableConsideration['consideration_type'], string> = {
  refund_estimate: 'Refunds',
  rebate: 'Rebate',
  performance_bonus: 'Performance bonus',
  volume_discount: 'Volume discount',
};

/**
 * NonNullable because an estimate may come without a method, and null cannot be a key.
 */
export const estimationNames: Record<NonNullable<VariableConsideration['estimation_method']>, string> = {
  expected_value: 'Expected value',
  most_likely: 'Most likely amount',
};

/**
 * Turns such a table of names into options, with the key as the value and in the order of the
 * table.
 */
export const optionsOf = (names: Record<string, string>): TemplateResult[] =>
  Object.entries(names).map(([value, text]) => html`<option value=${value}>${text}</option>`);
