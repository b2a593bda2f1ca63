/*
 * Adds the preschool's help texts to the shared `HELP_TIPS` table as a side effect of being
 * imported, which is why the modules that import it take no name from it.
 */
import { HELP_TIPS, type HelpTip } from '../../frame/browser/inputs/help-tips.ts';

/**
 * A key is what the markup carries in `data-help-tip`, as `ps-ratio` does beside the Classrooms
 * title.
 */
const tips: Record<string, HelpTip> = {
  'ps-tuition-run': {
    title: 'Monthly tuition run',
    body: 'Writes one invoice for each family and one for each subsidy agency. Look at the preview first. A month is never billed twice: delete an invoice, and that family can be billed again.',
  },
  'ps-ratio': {
    title: 'Staffing ratio',
    body: 'How many children one staff member may look after. Your state sets it by age group. The overview warns when a room needs more staff than it has.',
  },
  'ps-sibling': {
    title: 'Sibling discount',
    body: 'The child with the highest tuition pays in full. Every other child of the family gets this percentage off its own tuition.',
  },
  'ps-late-pickup': {
    title: 'Late pickup',
    body: 'Minutes beyond the grace period cost the fee per minute. Both are in Settings. Type an amount to charge something else.',
  },
};

// Changes the shared object in place; an entry already there under the same key would be replaced.
Object.assign(HELP_TIPS, tips);
