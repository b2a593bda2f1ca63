// What the page offers of closing months: a tab of the CFO center.
import { furtherTabs } from '../../cfo/browser/places.ts';
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';

const closeTab = () => import('./month-end/close-tab.ts');
const getAlertCount = async () => (await import('./month-end/close-count.ts')).getAlertCount();

export const entry: AreaEntry = {
  fills: [fill(furtherTabs, [{ key: 'close', title: 'Close', load: closeTab, count: getAlertCount }])],
  modals: [
    ...['closeOverrideModal', 'closeLockModal', 'closeReopenModal'].map((id) => {
      return { id, load: () => import('./month-end/close-dialogs.ts') };
    }),
    { id: 'closeTemplateModal', load: () => import('./month-end/template-editor.ts') },
  ],
  publishedAtOnce: {
    CFOClose: { render: async (pane: HTMLElement) => (await closeTab()).render(pane), getAlertCount },
  },
};
