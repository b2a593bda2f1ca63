// What the lists of customers and vendors leave open for later areas.
import { placeFor } from '../../frame/browser/places.ts';

/** Adds many of them at once from a spreadsheet. */
export const importParties = placeFor<(list: 'customers' | 'vendors') => unknown>();
