/*
 * Gives each gift method its readable label, such as 'Check' for check.
 */
import type { GiftMethod } from '../../common/church.ts';

export const methodNames: Record<GiftMethod, string> = {
  check: 'Check',
  cash: 'Cash',
  card: 'Card',
  ach: 'ACH',
  online: 'Online',
  other: 'Other',
};
