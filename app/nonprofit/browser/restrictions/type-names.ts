/*
 * Names the types of restrictions for forms and lists.
 */
import type { RestrictionType } from '../../common/net-assets.ts';

export const typeNames: Readonly<Record<RestrictionType, string>> = {
  purpose: 'Purpose',
  time: 'Time',
  permanent: 'Permanent',
};
