// What people are told about how a line of the income statement finds its customer, product, project, class or location.
import type { Dimension } from '../../common/profitability/profitability.ts';

/**
 * Goes out with the answer as method_shared whatever the dimension is, beside the sentence that
 * methodOf gives for the one in use.
 */
export const SHARED_METHOD =
  'Figures are on the accrual basis. Every line of the income statement counts once, for one member or as unassigned, so together they are the income statement. Costs that are shared, such as rent, stay unassigned.';

/**
 * Sentences for people, with no effect on the figures: they have to be changed by hand when the
 * rules of assigning lines change. The Record type lets no dimension go without one.
 */
const methods: Record<Dimension, string> = {
  class: 'A line belongs to its own class, or else to that of its entry.',
  location: 'A line belongs to its own location, or else to that of its entry.',
  customer:
    'A line belongs to the customer of its invoice, sales receipt or credit memo, what the goods cost included, or else to the customer that the line or its entry names.',
  product:
    'The lines of a document are spread over its items: income by their amounts, the cost of goods by what the items cost.',
  project:
    'A line belongs to the project that its entry or document is tagged with, or else to the projects of the hours that its invoice bills.',
};

export const methodOf = (dimension: Dimension): string => methods[dimension];
