// What the review of journal entries offers to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * The dynamic import puts off loading the approvals module until this function is called. The view
 * and the published functions share it, so whichever is needed first loads the module for both.
 */
const approvals = () => import('./approvals.ts');

export const entry: AreaEntry = {
  views: [
    {
      view: 'je-approvals',
      contentId: 'jeApprovalsContent',
      title: 'Entry approvals',
      icon: 'complete',
      group: 'Accounting',
      load: approvals,
    },
  ],
  published: [
    offer(
      approvals,
      'approveJE',
      'loadApprovalHistory',
      'loadApprovalSettings',
      'loadPendingApprovals',
      'rejectJE',
      'saveApprovalSettings',
      'toggleApprovalSettings',
    ),
  ],
};
