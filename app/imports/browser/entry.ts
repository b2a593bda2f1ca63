// What the import from other products offers to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { mayWrite } from '../../frame/browser/state.ts';
import { importParties } from '../../parties/browser/places.ts';
import { ImportProgress } from './import-progress.ts';

/**
 * A function and not a promise, so that nothing is fetched until the first call. Modules are kept
 * once loaded, so later calls get the same one, with the same state, and nothing in it runs a
 * second time.
 */
const wizard = () => import('./wizard/wizard.ts');
/**
 * Not wrapped in `inWizard`: this module mounts its own modal and draws into that, so it opens
 * from other pages without loading the wizard's view first.
 */
const contactImport = () => import('./contacts/contact-import.ts');
/**
 * Stands by itself for the same reason: its dialog looks up only elements with its own prefix,
 * inside the modal that it mounts.
 */
const salesRepImport = () => import('./contacts/sales-rep-import.ts');

/** Its modules work on what the wizard draws. */
const inWizard =
  <Module>(load: () => Promise<Module>) =>
  async (): Promise<Module> => {
    // Has to be finished before `load` begins, because a module runs its top level as it is
    // imported and may look for the wizard's elements right then. Loading both at once would leave
    // the order to chance. If the wizard fails to load, `load` isn't called and the caller gets
    // the error.
    await wizard();
    // Hands on the module itself, so a wrapped loader can stand wherever a plain one does.
    return load();
  };
/**
 * This loader and the next three have names because each serves twice below, for a modal and for
 * the functions published from the same module. The other wrapped loaders are used once and are
 * written where they are needed.
 */
const utilities = inWizard(() => import('./utilities/utilities.ts'));
const memorizedImport = inWizard(() => import('./utilities/memorized-import.ts'));
const fixDuplicates = inWizard(() => import('./utilities/fix-duplicates.ts'));
const suspense = inWizard(() => import('./wizard/suspense.ts'));

/**
 * Ties names to loaders, so the page knows what there is before the code for it has come. A
 * modal's id has to be the one its module mounts, as with `contactImportModal`, and a published
 * name has to be an export of the module that its loader brings: rename one there and it must
 * change here too. `ImportProgress` is the exception, imported at the top and there at once. The
 * last entry fills the place for importing parties: it loads the contact import when it is called,
 * and passes on which list to open.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'quickbooks-import',
      contentId: 'quickbooksImportContent',
      title: 'QuickBooks Import',
      icon: 'upload',
      group: 'Company',
      isOffered: mayWrite,
      load: wizard,
    },
  ],
  modals: [
    { id: 'resolveSuspenseModal', load: suspense },
    { id: 'contactImportModal', load: contactImport },
    { id: 'salesRepsImportModal', load: salesRepImport },
    { id: 'utilitiesModal', load: utilities },
    { id: 'qbMemorizedImportModal', load: memorizedImport },
    { id: 'fixDuplicateChildAccountsModal', load: fixDuplicates },
  ],
  published: [
    offer(
      () => import('./import-templates.ts'),
      'downloadAccountsTemplate',
      'downloadCustomersTemplate',
      'downloadTransactionsTemplate',
      'downloadTrialBalanceTemplate',
      'downloadVendorsTemplate',
    ),
    offer(
      inWizard(() => import('./files/single-file.ts')),
      'handleQBFileSelect',
      'previewTransactionDetails',
      'processQBFile',
      'updateFileDetails',
    ),
    offer(
      inWizard(() => import('./files/file-steps.ts')),
      'displayTransactionsPreview',
      'displayTrialBalancePreview',
      'goToQBStep',
      'handleMigrationDateChange',
      'initializeQBImport',
      'proceedToTrialBalance',
    ),
    offer(
      inWizard(() => import('./files/mapping-tables.ts')),
      'autoMapAccounts',
      'editMapping',
      'loadMappingData',
      'runAutoMapping',
      'updateMapping',
    ),
    offer(
      contactImport,
      'contactImportCommit',
      'contactImportDownloadTemplate',
      'contactImportPreview',
      'contactImportToggleAll',
      'openContactImport',
    ),
    offer(salesRepImport, 'openSalesRepsImport', 'srImportCommit', 'srImportPreview', 'srImportToggleAll'),
    offer(utilities, 'openUtility', 'showUtilitiesModal'),
    offer(memorizedImport, 'openQBMemorizedImport', 'qbMemHandleFile'),
    offer(
      fixDuplicates,
      'checkFixDuplicatesReady',
      'downloadFixedAccountsCSV',
      'downloadFixedCSV',
      'downloadFixedCustomerCSV',
      'downloadFixedVendorCSV',
      'renderTypeSelectionList',
      'resetFixDuplicatesModal',
    ),
    offer(
      inWizard(() => import('./utilities/duplicates-review.ts')),
      'acceptAllSuggestions',
      'filterAccountList',
      'handleMappingChange',
      'renderReviewItems',
      'selectBrowsedAccount',
      'toggleExpandedTx',
    ),
    offer(wizard, 'resetQBImportState', 'selectPlatform'),
    offer(
      inWizard(() => import('./wizard/phase-views.ts')),
      'returnToPhaseSelection',
    ),
    offer(
      inWizard(() => import('./wizard/phase1.ts')),
      'checkPhase1Complete',
      'clearPhase1Data',
      'downloadQBGuide',
      'handlePhase1Upload',
      'skipPhase1',
      'startPhase1',
    ),
    offer(
      inWizard(() => import('./wizard/phase1-review.ts')),
      'confirmPhase1Import',
      'setItemAccountMapping',
      'showPhase1Preview',
      'switchPreviewTab',
      'toggleAccountExclude',
      'toggleAllAccounts',
      'toggleAllClasses',
      'toggleAllCustomers',
      'toggleAllEmployees',
      'toggleAllItems',
      'toggleAllVendors',
      'toggleClassExclude',
      'toggleCustomerExclude',
      'toggleEmployeeExclude',
      'toggleItemExclude',
      'toggleVendorExclude',
    ),
    offer(
      inWizard(() => import('./wizard/phase1-import.ts')),
      'closeImportResultsModal',
    ),
    offer(
      inWizard(() => import('./wizard/phase2.ts')),
      'clearPhase2Data',
      'displayPhase2Preview',
      'handlePhase2Upload',
      'selectPhase2ImportType',
      'startPhase2',
    ),
    offer(
      inWizard(() => import('./wizard/phase2-import.ts')),
      'closePhase2Modal',
      'confirmAccountTypesAndExecute',
      'executePhase2Import',
      'runPhase2Execution',
      'showAccountTypeReviewModal',
      'showPhase2Results',
    ),
    offer(
      inWizard(() => import('./wizard/migration-date.ts')),
      'handlePhase2DateChange',
      'loadMigrationDateFromDatabase',
      'updatePhase3MigrationDate',
    ),
    offer(
      inWizard(() => import('./wizard/phase3.ts')),
      'clearPhase3Data',
      'startPhase3',
    ),
    offer(
      inWizard(() => import('./wizard/phase3-import.ts')),
      'executePhase3Import',
    ),
    offer(
      inWizard(() => import('./wizard/phase3-progress.ts')),
      'ensurePhase3ProgressListener',
      'showPhase3ProgressOverlay',
    ),
    offer(
      inWizard(() => import('./wizard/detailed-reports.ts')),
      'importDetailedRecords',
      'readCSVWithEncodingFallback',
      'toggleDetailedBillInvoiceUpload',
      'updateDetailedImportButton',
    ),
    offer(
      inWizard(() => import('./wizard/built-documents.ts')),
      'autoBuildBillsAndInvoices',
      'runPhase4Synthesis',
      'startPhase4',
    ),
    offer(
      suspense,
      'cancelInlineCreateAccount',
      'closeResolveSuspenseModal',
      'showResolveSuspenseModal',
      'submitSuspenseResolution',
      'updateResolveSuspenseSelectedCount',
    ),
    offer(
      inWizard(() => import('./wizard/import-history.ts')),
      'loadQBImportHistory',
      'rollbackQBImportBatch',
      'showQBImportHistory',
    ),
    offer(
      inWizard(() => import('./wizard/skipped-transactions.ts')),
      'downloadSkippedTransactionsCSV',
      'printSkippedTransactions',
    ),
  ],
  publishedAtOnce: { ImportProgress },
  fills: [fill(importParties, async (list) => (await contactImport()).openContactImport(list))],
};
