/*
 * Adds the construction texts to the shared `HELP_TIPS` table as a side effect of being imported.
 * Forms and views then name a text by its key, in a field's `tip` or a `data-help-tip` attribute,
 * so a renamed key must be changed there too.
 */
import { HELP_TIPS, type HelpTip } from '../../frame/browser/inputs/help-tips.ts';

const tips: Record<string, HelpTip> = {
  'cn-retainage': {
    title: 'Retainage',
    body: 'The part of each application for payment that the owner keeps until the job is done, mostly 5 to 10 %. It is billed once, when you release it at the end.',
  },
  'cn-job-number': {
    title: 'Job number',
    body: 'Leave it blank, and the job gets the next number of the year. Any other number works too, as long as no other job has it.',
  },
  'cn-job-costing': {
    title: 'Job costing',
    body: 'Bills and hours that are tagged to a job add up to what it costs. Tagging changes nothing in the books.',
  },
  'cn-cost-codes': {
    title: 'Cost codes',
    body: 'Categories such as concrete, framing or electrical. A job shows its costs by them, so that you see where the money goes.',
  },
  'cn-pay-app': {
    title: 'Application for payment',
    body: 'What the owner is asked for in this period, by the lines of the schedule of values. It drafts an invoice for the work less the retainage, and prints as G702 and G703.',
  },
};

// The shared object is changed in place, and an equal key from elsewhere would be overwritten.
Object.assign(HELP_TIPS, tips);
