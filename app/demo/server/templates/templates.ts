// All companies of the demo.
import {
  BRIGHTLOOP_SOFTWARE,
  COASTAL_OUTFITTERS,
  MAPLE_VINE_BISTRO,
  OAKRIDGE_ACCOUNTING,
  RIVERSTONE_CONSULTING,
} from './businesses.ts';
import type { DemoTemplate } from './template.ts';

export const ALL_TEMPLATES: readonly DemoTemplate[] = [
  RIVERSTONE_CONSULTING,
  COASTAL_OUTFITTERS,
  BRIGHTLOOP_SOFTWARE,
  MAPLE_VINE_BISTRO,
  OAKRIDGE_ACCOUNTING,
];

/** The companies that each visitor has for themselves. */
export const SANDBOX_TEMPLATES: readonly DemoTemplate[] = [RIVERSTONE_CONSULTING, COASTAL_OUTFITTERS];
