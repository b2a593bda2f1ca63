// Sets the opening balances. Accounts that the chart lacks are created with the type that the user confirms.
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { openBooks } from '../../../frame/browser/state.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { countOf } from '../../../frame/common/words.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { autoCloseYears } from '../../../ledger/browser/year-end/year-end-prompt.ts';
import { suggestTypeOfBalance } from '../../common/account-guess.ts';
import type { AccountToCreate, OpenedBalances } from '../../common/migration-answers.ts';
import { ImportProgress } from '../import-progress.ts';
import { generateAccountTypeOptions } from './account-type-choice.ts';
import { runImport } from './import-runs.ts';
import { qbImportState } from './import-state.ts';
import { longDate } from './migration-date.ts';
import { completePhase, returnToPhaseSelection } from './phase-views.ts';

const reviewId = 'accountTypeReviewModal';
const resultsId = 'phase2ResultsModal';
/** Time to read the notice before the screen changes. */
const returnsAfterMs = 1500;

/**
 * The accounts now in the review window, in the order of its rows. confirmAccountTypesAndExecute
 * needs that order to match each select with its name.
 */
let reviewed: readonly AccountToCreate[] = [];

// Runs once, when the module is loaded. The button can name confirmAccountTypesAndExecute before
// its declaration because function declarations are hoisted; reviewId is a const and has to stand
// above.
mountModal({
  id: reviewId,
  title: 'New accounts',
  subtitle: 'Your chart of accounts lacks these. Check their types before they are created.',
  size: 'medium',
  body: html`<div id="typeReviews"></div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="button" class="btn btn-primary" @click=${confirmAccountTypesAndExecute}>Create and set balances</button>`,
  onOpen: (accounts: readonly AccountToCreate[]) => {
    // Kept on every opening, so that a confirmation reads the accounts of this opening and not
    // those of an earlier one. The index in each select's id is the position in this list.
    reviewed = accounts;
    draw(
      document.getElementById('typeReviews')!,
      html`<div class="table-wrap"><table class="table"><thead><tr><th>Account</th><th>Type</th></tr></thead>
        <tbody>${accounts.map(
          ({ name, type }, index) => html`<tr><td class="clip" title=${name}>${name}</td><td>
            <select class="form-select" id=${`typeReview_${index}`} aria-label="Type of ${name}">${generateAccountTypeOptions(type ?? guessType(name))}</select></td></tr>`,
        )}</tbody></table></div>`,
    );
  },
});

/**
 * Steps in for accounts that came without a type. The trial balance row with exactly the same name
 * supplies debit and credit; if there is none, both count as 0 and the suggestion rests on the
 * name alone.
 */
function guessType(name: string): string {
  const { debit = 0, credit = 0 } =
    qbImportState.phase2Data.trialBalance.find(({ accountName }) => accountName === name) ?? {};
  return suggestTypeOfBalance(name, debit, credit);
}

export const showAccountTypeReviewModal = (accounts: readonly AccountToCreate[]): Promise<boolean> =>
  openModal(reviewId, accounts);

/**
 * Checks the date, then the balances, and posts directly only when no account has to be created.
 * Otherwise it just opens the review: the posting then starts from that window's confirm button,
 * so cancelling posts nothing.
 */
export async function executePhase2Import(): Promise<void> {
  const { migrationDate, trialBalance, accountsToCreate } = qbImportState.phase2Data;
  if (!migrationDate) showNotice('Please select a migration date', 'error');
  else if (trialBalance.length === 0) showNotice('Please upload trial balance first', 'error');
  else if (accountsToCreate.length > 0) await showAccountTypeReviewModal(accountsToCreate);
  else await runPhase2Execution();
}

export async function confirmAccountTypesAndExecute(): Promise<void> {
  // Pairs names with selects by position: the second account takes the value of typeReview_1.
  // Names are the keys, so if a name occurs twice, the later select decides.
  const types = Object.fromEntries(reviewed.map(({ name }, index) => [name, field(`typeReview_${index}`).value]));
  await closeModal(reviewId);
  await runPhase2Execution(types);
}

export async function runPhase2Execution(accountTypeOverrides?: Record<string, string>): Promise<void> {
  // Remembers which books were open at the start, for the comparison after the request and the
  // delay.
  const books = openBooks();
  const { phase2Data, phase2ImportType, platform } = qbImportState;
  const { migrationDate, trialBalance, parentAccounts } = phase2Data;
  // Indeterminate, because the posting is a single request that reports no steps in between.
  ImportProgress.start({
    title: 'Setting opening balances…',
    indeterminate: true,
    label: `Processing ${countOf(trialBalance.length, 'account')}…`,
  });
  try {
    // Both ways answer in the same form, so what follows doesn't care which ran. They differ in
    // what they send: the balance sheet goes as records, with its parent accounts and the
    // platform, the trial balance under its own name.
    const answer = await (phase2ImportType === 'balance-sheet'
      ? runImport<OpenedBalances>('/api/qb-import/execute-balance-sheet', {
          ...{ migrationDate, records: trialBalance, parentAccounts, platform, accountTypeOverrides },
        })
      : runImport<OpenedBalances>('/api/qb-import/execute-phase2', {
          ...{ migrationDate, trialBalance, accountTypeOverrides },
        }));
    // Without an answer the phase stays open and isn't marked as complete, and the balances that
    // were read remain in the state.
    if (!answer) return ImportProgress.fail('Nothing was posted');
    const { details } = answer;
    const { balancesSet, failedMatches } = details;
    ImportProgress.finish(`${balancesSet} balances set`);
    showNotice(`${balancesSet} opening balances set successfully! You can view them in Chart of Accounts.`, 'success');
    // Told only after an answer has come, when the balances are in the journal.
    journalChanged();
    // The year-end step follows exactly one of two ways. With unmatched accounts the results
    // window opens, and its onClose starts the step; without them it starts here. Starting it in
    // both places would run it twice.
    if (failedMatches > 0) await showPhase2Results(details);
    else void autoCloseYears();
    setTimeout(() => {
      // The user may have opened other books in the meantime. Marking the phase and changing the
      // screen would then hit the wrong books, so both are left out.
      if (books !== openBooks()) return;
      completePhase(2, `Complete (${balancesSet} balances set)`);
      returnToPhaseSelection();
    }, returnsAfterMs);
  } catch (error) {
    ImportProgress.fail(`Failed: ${(error as Error).message}`);
    showFailure(error, 'Failed to set opening balances: ');
  }
}

type Details = Partial<OpenedBalances['details']>;

mountModal({
  id: resultsId,
  title: 'Opening Balances Set',
  size: 'small',
  body: html`<div id="phase2Results" class="stack"></div>`,
  footer: html`<button type="button" class="btn btn-primary" @click=${viewChart}>View Chart of Accounts</button>`,
  // The counts default to 0, so a partial answer still gives numbers. The processed figure is a
  // sum: 40 set and 2 not matched show 42 processed, and the warning appears because 2 is more
  // than 0.
  onOpen: ({ balancesSet = 0, failedMatches = 0, migrationDate }: Details) =>
    draw(
      document.getElementById('phase2Results')!,
      html`<dl class="facts">${[
        ['Migration Date:', migrationDate && longDate(migrationDate)],
        ['Accounts Processed:', balancesSet + failedMatches],
        ['Successfully Updated:', balancesSet],
        ['Not Matched:', failedMatches],
      ].map(([title, value]) => html`<div><dt>${title}</dt><dd>${value}</dd></div>`)}</dl>
        ${
          failedMatches > 0
            ? html`<p class="message message-warning"><strong>Note:</strong> ${failedMatches} accounts from QuickBooks were not
                found in your chart of accounts. These may be child accounts or accounts with different names. You can manually
                adjust balances if needed.</p>`
            : ''
        }`,
    ),
  // Runs however the window is closed, by its button or otherwise, so the year-end step doesn't
  // depend on the user going to the chart.
  onClose: () => void autoCloseYears(),
});

export const showPhase2Results = (details: Details): Promise<boolean> => openModal(resultsId, details);
export const closePhase2Modal = (): Promise<boolean> => closeModal(resultsId);

/**
 * Closes the window before the accounts are shown; closing also sets off the year-end step through
 * onClose.
 */
async function viewChart(): Promise<void> {
  await closePhase2Modal();
  await showContent('accounts');
}
