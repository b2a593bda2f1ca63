// What non-profits and churches find in the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { vxUi } from './kit/vx-ui.ts';

export const entry: AreaEntry = {
  publishedAtOnce: { vxUi },
};
