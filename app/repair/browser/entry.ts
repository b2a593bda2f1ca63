// What the page offers to find and mend damaged books.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  published: [{ names: ['openReviewRepair', 'startReviewNotice'], load: () => import('./review-notice.ts') }],
  onCompanyOpened: async () => (await import('./review-notice.ts')).startReviewNotice(),
  settings: [
    {
      section: 'review-repair',
      title: 'What older versions left behind',
      show: async (container) => (await import('./review-panel.ts')).showReview(container),
    },
  ],
};
