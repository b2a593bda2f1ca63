// What the page offers of closing months and of board packs: two tabs of the CFO center.
import { furtherTabs } from '../../cfo/browser/places.ts';
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';

/**
 * The tab's code is fetched when this is first called; later calls get the same module from the
 * browser.
 */
const closeTab = () => import('./month-end/close-tab.ts');
/**
 * Takes the count from a small module of its own, so that a number on the tab doesn't bring in the
 * whole tab.
 */
const getAlertCount = async () => (await import('./month-end/close-count.ts')).getAlertCount();
const packsTab = () => import('./packs/packs-tab.ts');
const getNoticeCount = async () => (await import('./packs/notice-count.ts')).getNoticeCount();

/**
 * Gives dialogs that live in one module the same loader: a load with the ids 'a' and 'b' becomes
 * two entries, each with its id and that load.
 */
const modals = (load: () => Promise<unknown>, ...ids: string[]) => ids.map((id) => ({ id, load }));

/**
 * Names tabs and dialogs without loading their code. The ids must be those that the modules pass
 * to mountModal, as closeLockModal is in close-dialogs.ts; a dialog renamed in one place must be
 * renamed in the other. What is published at once are thin wrappers: render fetches the tab's
 * module and then hands it the pane.
 */
export const entry: AreaEntry = {
  fills: [
    fill(furtherTabs, [
      { key: 'close', title: 'Close', load: closeTab, count: getAlertCount },
      { key: 'packs', title: 'Board Packs', load: packsTab, count: getNoticeCount },
    ]),
  ],
  modals: [
    ...modals(() => import('./month-end/close-dialogs.ts'), 'closeOverrideModal', 'closeLockModal', 'closeReopenModal'),
    ...modals(() => import('./month-end/template-editor.ts'), 'closeTemplateModal'),
    ...modals(() => import('./packs/pack-editor.ts'), 'packEditorModal'),
    ...modals(() => import('./packs/generate-dialogs.ts'), 'packGenerateModal', 'packResultModal', 'packRefreshModal'),
    ...modals(() => import('./packs/presentation.ts'), 'packPresentation'),
    ...modals(() => import('./packs/review-dialog.ts'), 'packReviewModal'),
    ...modals(() => import('./packs/commentary-dialog.ts'), 'packCommentaryModal'),
    ...modals(() => import('./packs/history-dialog.ts'), 'packHistoryModal'),
    ...modals(
      () => import('./packs/share-dialogs.ts'),
      ...['packShareModal', 'packLinkModal', 'packLinksModal', 'packExpiryModal', 'packPinModal', 'packViewsModal'],
    ),
  ],
  publishedAtOnce: {
    CFOClose: { render: async (pane: HTMLElement) => (await closeTab()).render(pane), getAlertCount },
    CFOBoardPacks: { render: async (pane: HTMLElement) => (await packsTab()).render(pane), getNoticeCount },
  },
};
