// What reconciling offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

const accounts = () => import('./statement-accounts.ts');
const starting = () => import('./session-start.ts');
const workspace = () => import('./workspace.ts');
const history = () => import('./history.ts');
const adjustment = () => import('./adjustment-form.ts');
const cardPayoff = () => import('./card-payoff.ts');
const statementForm = () => import('./statement-form.ts');
const sessionDetails = () => import('./session-details.ts');

/** They work on what it shows. */
const inWorkspace = (module: Promise<unknown>) => workspace().then(() => module);

export const entry: AreaEntry = {
  views: [
    {
      view: 'reconciliation',
      contentId: 'bankAccountSelection',
      title: 'Reconcile',
      icon: 'reconcile',
      group: 'Banking',
      load: accounts,
    },
    {
      view: 'reconciliation-workspace',
      contentId: 'reconciliationWorkspace',
      title: 'Reconciliation',
      icon: 'reconcile',
      load: workspace,
    },
    {
      view: 'reconciliation-history',
      contentId: 'reconciliationHistory',
      title: 'Reconciliation History',
      icon: 'reconcile',
      load: history,
    },
  ],
  modals: [
    { id: 'statementEntryModal', load: statementForm },
    { id: 'resumeReconciliationModal', load: starting },
    { id: 'reconciliationAdjustmentModal', load: adjustment },
    { id: 'creditCardPayoffModal', load: cardPayoff },
    { id: 'reconciliationDetailsModal', load: sessionDetails },
  ],
  published: [
    { names: ['loadBankAccounts', 'selectBankAccount', 'showReconciliationAccountPicker'], load: accounts },
    {
      names: [
        'deleteIncompleteReconciliation',
        'resumeExistingReconciliation',
        'startNewReconciliation',
        'startNewReconciliationForce',
      ],
      load: starting,
    },
    { names: ['showStatementEntryModal', 'startReconciliationSession'], load: statementForm },
    { names: ['uploadStatementForParsing'], load: () => import('./statement-reading.ts') },
    { names: ['showReconciliationWorkspace'], load: workspace },
    {
      names: ['cancelReconciliation', 'completeReconciliation', 'resumeLaterReconciliation'],
      load: () => inWorkspace(import('./session-end.ts')),
    },
    {
      names: ['loadUnreconciledTransactions', 'updateReconciliationStats'],
      load: () => inWorkspace(import('./session-figures.ts')),
    },
    { names: ['openReconciliationAdjustment', 'saveReconciliationAdjustment'], load: adjustment },
    { names: ['offerCreditCardPayoff', 'payCreditCardWithBill', 'payCreditCardWithCheck'], load: cardPayoff },
    { names: ['loadReconciliationHistory', 'showReconciliationHistory'], load: history },
    { names: ['rollbackLastReconciliation', 'rollbackReconciliation'], load: () => import('./rollback.ts') },
    { names: ['printReconciliationReport', 'viewReconciliationDetails'], load: sessionDetails },
    { names: ['openTransactionInRegister'], load: () => import('./register-opener.ts') },
  ],
};
