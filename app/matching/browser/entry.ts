// What matching offers to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * These loaders import a module when called, not when this one is read. Calling one again is
 * cheap, since a module that has been imported is evaluated once and then reused.
 */
const review = () => import('./matching.ts');
const ruleList = () => import('./rules/rule-list.ts');
const ruleForm = () => import('./rules/rule-form.ts');
/**
 * Serves two dialogs and three published functions. Both dialogs are mounted while that module is
 * evaluated, so either loader brings both.
 */
const linking = () => import('./linking/link-documents.ts');
const billMatches = () => import('./linking/bill-matches.ts');

/** They work on what the list shows. */
const inReview = <Module>(module: Promise<Module>) => review().then(() => module);

/**
 * The ids under modals must equal those that the modules give to mountModal, such as
 * bulkBillMatchModal. In published, the loader comes first and then names that its module exports;
 * renaming an export means renaming it here too. Most loaders are wrapped in inReview: the
 * module's import starts at once, but it is handed over when the review has loaded as well, and a
 * failure of either rejects. The stage badges go without that wrapper, and so do the loaders under
 * modals.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'matching',
      contentId: 'matchingWorkflowSection',
      title: 'Bank Transactions',
      icon: 'bank',
      group: 'Banking',
      load: review,
    },
  ],
  modals: [
    { id: 'batchCategorizeModal', load: () => import('./batch-categorize.ts') },
    { id: 'manageRulesModal', load: ruleList },
    { id: 'createRuleModal', load: ruleForm },
    { id: 'invoiceLinkingModal', load: linking },
    { id: 'billLinkingModal', load: linking },
    { id: 'bulkBillMatchModal', load: billMatches },
  ],
  published: [
    offer(
      review,
      'applyMatchingSort',
      'showBankSyncSections',
      'showMatchingWorkflow',
      'sizeMatchingList',
      'toggleBankAccountFilter',
      'toggleMatchingListExpanded',
    ),
    offer(
      () => inReview(import('./review-list.ts')),
      'loadPendingTransactions',
      'matchingPageNav',
      'renderMatchingTransactions',
    ),
    offer(() => inReview(import('./stages.ts')), 'clearAcceptedTransactions', 'filterMatchingStage'),
    offer(() => import('./stage-badges.ts'), 'getStageBadge', 'getStageStyle'),
    offer(() => inReview(import('./row-pickers.ts')), 'populateMatchingDropdowns'),
    offer(
      () => inReview(import('./assigning.ts')),
      'updateTransactionAccount',
      'updateTransactionEntity',
      'updateTransactionEntitySelect',
    ),
    offer(
      () => inReview(import('./model-actions.ts')),
      'aiCategorizeTransactions',
      'aiCleanDescriptions',
      'aiEnhancedMatch',
      'runMatchingAlgorithm',
    ),
    offer(
      () => inReview(import('./rule-suggestions.ts')),
      'analyzePatternsForRules',
      'approveSuggestedRule',
      'dismissSuggestedRule',
      'loadSuggestedRules',
      'renderSuggestedRules',
    ),
    offer(
      () => inReview(import('./settling.ts')),
      'acceptTransaction',
      'confirmExistingMatch',
      'ignoreTransaction',
      'openJournalEntryFromBankLine',
      'rematchTransaction',
      'undoAcceptTransaction',
      'undoIgnoreTransaction',
    ),
    offer(
      () => inReview(import('./batch-actions.ts')),
      'batchAcceptMatching',
      'batchIgnoreMatching',
      'batchRematchMatching',
      'updateMatchingSelection',
    ),
    offer(() => inReview(import('./batch-categorize.ts')), 'openBatchCategorize'),
    offer(() => inReview(ruleList()), 'deleteMatchingRule', 'openManageRulesModal', 'toggleRuleActive'),
    offer(() => inReview(import('./rules/rule-application.ts')), 'applyAllRules'),
    offer(() => inReview(ruleForm()), 'openCreateRuleModal'),
    offer(() => inReview(linking()), 'openBillLinkingModal', 'openInvoiceLinkingModal', 'openLinkPaymentModal'),
    offer(() => inReview(billMatches()), 'openBulkBillMatchModal'),
  ],
};
