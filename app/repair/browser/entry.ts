// What the page offers to find and mend damaged books.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * Each import stands inside a function, so the panel is loaded only when its section is shown.
 */
export const entry: AreaEntry = {
  published: [offer(() => import('./review-notice.ts'), 'openReviewRepair', 'startReviewNotice')],
  // This may run for one company after another, because startReviewNotice registers its listener
  // only once.
  onCompanyOpened: async () => (await import('./review-notice.ts')).startReviewNotice(),
  settings: [
    {
      section: 'review-repair',
      title: 'What older versions left behind',
      show: async (container) => (await import('./review-panel.ts')).showReview(container),
    },
  ],
};
