// What consolidated books offer to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';
import { companyIsKnown } from '../../frame/browser/state.ts';

/**
 * Imported at first use and then kept by the module system, so later calls get the same module and
 * its state. It also brings the screens of runs, which is why the run dialogs below load through
 * it.
 */
const consolidation = () => import('./consolidation.ts');
/**
 * Has a loader of its own, so that a transfer can be opened without loading the groups and runs.
 */
const transferForm = () => import('./transfers/transfer-form.ts');

/**
 * Names in offer are plain strings and must match exports of the module beside them; the functions
 * for runs are found because consolidation.ts exports them again. The reports wait for the company
 * before their module is even imported, so code that runs on import can already rely on it.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'consolidation',
      contentId: 'consolidationContent',
      title: 'Consolidation',
      icon: 'link',
      group: 'Accounting',
      // The group's other companies are closed to an accountant from another installation.
      isOffered: isAtHome,
      load: consolidation,
    },
    {
      view: 'consolidated-reports',
      contentId: 'consolidatedReportsContent',
      title: 'Consolidated Reports',
      icon: 'report',
      // Its periods follow the fiscal year.
      load: () => companyIsKnown().then(() => import('./reports/report-screen.ts')),
    },
  ],
  modals: [
    { id: 'consolidationGroupModal', load: () => import('./groups/group-form.ts') },
    { id: 'createRunModal', load: consolidation },
    { id: 'manualEliminationModal', load: consolidation },
    { id: 'icTransferModal', load: transferForm },
  ],
  published: [
    offer(() => import('./groups/group-form.ts'), 'openConsolidationGroupModal'),
    offer(
      consolidation,
      'deleteConsolidationGroup',
      'deleteConsolidationRun',
      'loadConsolidation',
      'openConsolidationGroupRuns',
      'openConsolidationRunDetail',
      'rescanConsolidationRun',
    ),
    offer(transferForm, 'openIntercompanyTransferModal'),
    offer(
      () => import('./reports/report-screen.ts'),
      'exportComparisonToExcel',
      'loadClientSummary',
      'loadCombinedTrialBalance',
      'loadComparativePL',
      'loadConsolidatedBalanceSheet',
      'loadConsolidatedIncomeStatement',
      'loadMultiCompanyComparison',
      'onConsolidatedRunPick',
      'populateConsolidatedRunPicker',
      'printConsolidatedReport',
    ),
  ],
  owners: { 'intercompany transfer': async (id) => (await import('./transfers/stored-transfer.ts')).openTransfer(id) },
};
