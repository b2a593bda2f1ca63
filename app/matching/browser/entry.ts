// What matching offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

const review = () => import('./matching.ts');
const ruleList = () => import('./rules/rule-list.ts');
const ruleForm = () => import('./rules/rule-form.ts');
const linking = () => import('./linking/link-documents.ts');
const billMatches = () => import('./linking/bill-matches.ts');

/** They work on what the list shows. */
const inReview = (module: Promise<unknown>) => review().then(() => module);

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
    {
      names: [
        'applyMatchingSort',
        'showBankSyncSections',
        'showMatchingWorkflow',
        'sizeMatchingList',
        'toggleBankAccountFilter',
        'toggleMatchingListExpanded',
      ],
      load: review,
    },
    {
      names: ['loadPendingTransactions', 'matchingPageNav', 'renderMatchingTransactions'],
      load: () => inReview(import('./review-list.ts')),
    },
    { names: ['clearAcceptedTransactions', 'filterMatchingStage'], load: () => inReview(import('./stages.ts')) },
    { names: ['getStageBadge', 'getStageStyle'], load: () => import('./stage-badges.ts') },
    { names: ['populateMatchingDropdowns'], load: () => inReview(import('./row-pickers.ts')) },
    {
      names: ['updateTransactionAccount', 'updateTransactionEntity', 'updateTransactionEntitySelect'],
      load: () => inReview(import('./assigning.ts')),
    },
    {
      names: ['aiCategorizeTransactions', 'aiCleanDescriptions', 'aiEnhancedMatch', 'runMatchingAlgorithm'],
      load: () => inReview(import('./model-actions.ts')),
    },
    {
      names: [
        'analyzePatternsForRules',
        'approveSuggestedRule',
        'dismissSuggestedRule',
        'loadSuggestedRules',
        'renderSuggestedRules',
      ],
      load: () => inReview(import('./rule-suggestions.ts')),
    },
    {
      names: [
        'acceptTransaction',
        'confirmExistingMatch',
        'ignoreTransaction',
        'openJournalEntryFromBankLine',
        'rematchTransaction',
        'undoAcceptTransaction',
        'undoIgnoreTransaction',
      ],
      load: () => inReview(import('./settling.ts')),
    },
    {
      names: ['batchAcceptMatching', 'batchIgnoreMatching', 'batchRematchMatching', 'updateMatchingSelection'],
      load: () => inReview(import('./batch-actions.ts')),
    },
    { names: ['openBatchCategorize'], load: () => inReview(import('./batch-categorize.ts')) },
    {
      names: ['deleteMatchingRule', 'openManageRulesModal', 'toggleRuleActive'],
      load: () => inReview(ruleList()),
    },
    { names: ['applyAllRules'], load: () => inReview(import('./rules/rule-application.ts')) },
    { names: ['openCreateRuleModal'], load: () => inReview(ruleForm()) },
    {
      names: ['openBillLinkingModal', 'openInvoiceLinkingModal', 'openLinkPaymentModal'],
      load: () => inReview(linking()),
    },
    { names: ['openBulkBillMatchModal'], load: () => inReview(billMatches()) },
  ],
};
