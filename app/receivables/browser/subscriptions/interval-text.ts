import { capitalize } from '../../../frame/browser/format.ts';

/** 'Monthly'. An interval from elsewhere stands as it is. */
export const intervalText = (interval: string | null): string => capitalize(interval ?? '');
