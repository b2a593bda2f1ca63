// What the page offers of the tax center.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  views: [],
  modals: [],
  published: [],
};
