// What governments find in the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { fill, fundTypeLabel } from '../../../frame/browser/places.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { decideBeforeClosing } from '../../../ledger/browser/places.ts';
import { ownStatements } from '../../../reports/browser/places.ts';
import { govFundTypeInfo } from '../../common/fund-types.ts';

/**
 * One module stands behind the view, the edit dialog and the published fund functions, so all
 * three share this loader.
 */
const funds = () => import('./government-funds.ts');
const reports = () => import('./government-reports.ts');

/**
 * Switches to Government Reports with the given report chosen; the view code is loaded on demand.
 */
async function openStatement(report: string): Promise<void> {
  const { showContent } = await import('../../../frame/browser/view.ts');
  await showContent('government-reports', undefined, { report });
}

/** The sheet of all funds is for whoever holds them together; everybody else gets that of the open fund. */
async function openBalanceSheet(): Promise<void> {
  // The answer itself is thrown away: only whether the request succeeds matters here.
  try {
    await request('GET', '/api/funds');
  } catch (error) {
    // A `RequestError` counts as "not for this user" and leads to the ordinary balance sheet.
    // Anything else is a different kind of failure and is passed on.
    if (!(error instanceof RequestError)) throw error;
    return (await import('../../../reports/browser/report-view.ts')).openReport('balance-sheet');
  }
  // Stands after the `try`, so that an error while opening the statement isn't mistaken for a
  // refusal of the funds.
  await openStatement('balance-sheet-by-fund');
}

/**
 * Both views and the fund dialog load late; only `govFundTypeInfo` is published at once, because
 * it is imported here anyway to fill `fundTypeLabel`.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'government-funds',
      contentId: 'governmentFundsContent',
      title: 'Funds',
      icon: 'blocks',
      group: 'Accounting',
      standard: 'gasb',
      load: funds,
    },
    {
      view: 'government-reports',
      contentId: 'governmentReportsContent',
      title: 'Government Reports',
      icon: 'columns',
      group: 'Accounting',
      standard: 'gasb',
      load: reports,
    },
  ],
  modals: [{ id: 'govFundModal', load: funds }],
  publishedAtOnce: { govFundTypeInfo },
  published: [
    offer(
      funds,
      'createGovFundGroup',
      'deleteGovFund',
      'govFundBadge',
      'loadGovernmentFundsView',
      'openEditFundModal',
      'openNewFundModal',
      'showGovFundBalanceSheet',
      'submitEditFund',
      'submitNewFund',
    ),
    offer(
      reports,
      'populateGovFundSelector',
      'renderGovernmentReport',
      'rerunGovernmentReport',
      'showGovernmentReportsView',
      'switchGovernmentReport',
      'updateGovDateFields',
    ),
  ],
  fills: [
    fill(fundTypeLabel, (type) => govFundTypeInfo(type).label),
    fill(ownStatements.gasb, {
      // Opens without asking for the funds first, unlike the balance sheet.
      incomeStatement: () => openStatement('statement-revenues-expenditures'),
      balanceSheet: openBalanceSheet,
    }),
    fill(decideBeforeClosing, async (yearEnd) => (await import('./year-end.ts')).decideEncumbrances(yearEnd)),
  ],
};
