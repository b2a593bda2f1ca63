// What reconciling offers to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * Tells the page which views, modals and functions reconciling has, and which module stands behind
 * each. The modules are imported inside functions, so naming them here loads none of them; the
 * first use does. One loader often serves a view or modal and the published functions alike, and
 * since a repeated import gives the same module instance, they share its state.
 */
const accounts = () => import('./statement-accounts.ts');
const starting = () => import('./session-start.ts');
/**
 * Loads the view and is also what inWorkspace waits for before it hands over the modules for the
 * session's end and figures.
 */
const workspace = () => import('./workspace.ts');
const history = () => import('./history.ts');
const adjustment = () => import('./adjustment-form.ts');
const cardPayoff = () => import('./card-payoff.ts');
const statementForm = () => import('./statement-form.ts');
const sessionDetails = () => import('./session-details.ts');

/** They work on what it shows. */
const inWorkspace = <Module>(module: Promise<Module>) => workspace().then(() => module);

/**
 * The strings are ties that have to be kept by hand: a modal's id is the one its module mounts, as
 * with 'creditCardPayoffModal', and the names given to offer are exports of the module beside
 * them. Renaming either in its module means changing it here too.
 */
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
    offer(accounts, 'loadBankAccounts', 'selectBankAccount', 'showReconciliationAccountPicker'),
    offer(
      starting,
      'deleteIncompleteReconciliation',
      'resumeExistingReconciliation',
      'startNewReconciliation',
      'startNewReconciliationForce',
    ),
    offer(statementForm, 'showStatementEntryModal', 'startReconciliationSession'),
    offer(() => import('./statement-reading.ts'), 'uploadStatementForParsing'),
    offer(workspace, 'showReconciliationWorkspace'),
    offer(
      () => inWorkspace(import('./session-end.ts')),
      'cancelReconciliation',
      'completeReconciliation',
      'resumeLaterReconciliation',
    ),
    offer(
      () => inWorkspace(import('./session-figures.ts')),
      'loadUnreconciledTransactions',
      'updateReconciliationStats',
    ),
    offer(adjustment, 'openReconciliationAdjustment', 'saveReconciliationAdjustment'),
    offer(cardPayoff, 'offerCreditCardPayoff', 'payCreditCardWithBill', 'payCreditCardWithCheck'),
    offer(history, 'loadReconciliationHistory', 'showReconciliationHistory'),
    offer(() => import('./rollback.ts'), 'rollbackLastReconciliation', 'rollbackReconciliation'),
    offer(sessionDetails, 'printReconciliationReport', 'viewReconciliationDetails'),
    offer(() => import('./register-opener.ts'), 'openTransactionInRegister'),
  ],
};
