// What writing checks offers to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';

export const entry: AreaEntry = {};
