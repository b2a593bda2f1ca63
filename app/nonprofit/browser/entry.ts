// What non-profits and churches find in the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { reportingStandard } from '../../frame/browser/reporting-standard.ts';
import { request } from '../../frame/browser/request.ts';
import { accountPrograms } from '../../ledger/browser/places.ts';
import { ownStatements } from '../../reports/browser/places.ts';
import type { Program } from '../common/programs.ts';
import { vxUi } from './kit/vx-ui.ts';

/**
 * One loader for the view and for the published functions. The module is fetched at the first
 * call, and later calls get the same instance.
 */
const reports = () => import('./reports/nonprofit-reports.ts');
/**
 * Goes through the view and not straight to the report, so that the page switches to Nonprofit
 * Reports with the wanted one chosen. The view code is itself loaded only at that moment.
 */
const openReport = async (report: string) => {
  const { showContent } = await import('../../frame/browser/view.ts');
  await showContent('nonprofit-reports', undefined, { report });
};

/**
 * Spread into the three views for non-profits, so that they share one condition. The church view
 * doesn't use it: it names its own edition and no standard.
 */
const ofNonprofits = { edition: 'nonprofit', standard: 'fasb_958' } as const;
/**
 * A function and not a value, so that the standard is read when somebody asks and not when this
 * module loads.
 */
const isNonprofit = () => reportingStandard() === 'fasb_958';

/**
 * Describes the area as data, and leaves the code behind it unloaded until a view, a dialog or a
 * published function is wanted. `vxUi` is the exception: it is imported above and published at
 * once. A name given to `offer` belongs to the module beside it, as `submitDonor` does to the
 * donor form, so renaming an export means changing it here too.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'church',
      contentId: 'churchContent',
      title: 'Church',
      icon: 'church',
      group: 'Sales',
      edition: 'church',
      // The same module also provides `loadChurchDashboard` further down.
      load: () => import('./church/church.ts'),
    },
    {
      view: 'contribution-statements',
      contentId: 'contributionStatementsContent',
      title: 'Donors',
      icon: 'people',
      group: 'Sales',
      ...ofNonprofits,
      // This module serves the whole Donors view, while the donor dialog and the contribution
      // dialog are loaded separately under `modals`.
      load: () => import('./donors/contributions.ts'),
    },
    {
      view: 'donor-restrictions',
      contentId: 'donorRestrictionsContent',
      title: 'Donor-Restricted Funds',
      icon: 'lock',
      group: 'Accounting',
      ...ofNonprofits,
      load: () => import('./restrictions/restrictions.ts'),
    },
    {
      view: 'nonprofit-reports',
      contentId: 'nonprofitReportsContent',
      title: 'Nonprofit Reports',
      icon: 'report',
      group: 'Accounting',
      ...ofNonprofits,
      load: reports,
    },
  ],
  modals: [
    { id: 'donorRestrictionModal', load: () => import('./restrictions/restriction-form.ts') },
    { id: 'releaseRestrictionModal', load: () => import('./restrictions/release-form.ts') },
    { id: 'donorModal', load: () => import('./donors/donor-form.ts') },
    { id: 'contributionModal', load: () => import('./donors/contribution-form.ts') },
  ],
  publishedAtOnce: { vxUi },
  published: [
    offer(() => import('./church/church.ts'), 'loadChurchDashboard'),
    offer(() => import('./church/offering-form.ts'), 'chOpenBatch'),
    offer(() => import('./church/gift-form.ts'), 'chOpenGift'),
    offer(() => import('./church/member-form.ts'), 'chOpenMember'),
    offer(
      () => import('./restrictions/restrictions.ts'),
      'loadDonorRestrictions',
      'toggleReleasedRestrictions',
      'deleteDonorRestriction',
    ),
    offer(
      () => import('./restrictions/restriction-form.ts'),
      'openNewDonorRestrictionModal',
      'openEditDonorRestrictionModal',
      'closeDonorRestrictionModal',
      'submitDonorRestriction',
    ),
    offer(
      () => import('./restrictions/release-form.ts'),
      'openReleaseRestrictionModal',
      'closeReleaseRestrictionModal',
      'submitReleaseRestriction',
    ),
    offer(() => import('./restrictions/restriction-select.ts'), 'loadActiveDonorRestrictionsForSelect'),
    offer(
      () => import('./donors/contributions.ts'),
      'showContributionStatementsView',
      'switchContributionTab',
      'loadDonors',
      'deleteDonor',
      'loadStatementPreview',
      'sendAllStatements',
    ),
    offer(() => import('./donors/donor-form.ts'), 'submitDonor'),
    offer(() => import('./donors/contribution-form.ts'), 'submitContribution'),
    offer(
      reports,
      'showNonprofitReportsView',
      'switchNonprofitReport',
      'rerunNonprofitReport',
      'toggleIncludeClosedGrants',
    ),
    offer(() => import('./reports/grant-report.ts'), 'toggleGrantDetail'),
  ],
  settings: [
    {
      section: 'preferences',
      title: 'Programs',
      isOffered: isNonprofit,
      // The settings code is fetched only when the section is shown, which `isOffered` limits to
      // books kept under fasb_958.
      show: async (container) => (await import('./program-settings.ts')).showPrograms(container),
    },
  ],
  owners: {
    // These turn the id of an owning record into the screen for it: an offering opens its batch
    // form, a gift opens the giver's year that contains it.
    offering: async (id) => (await import('./church/offering-form.ts')).chOpenBatch(id),
    gift: async (id) => (await import('./donors/giving.ts')).openGift(id),
  },
  fills: [
    fill(accountPrograms, async (): Promise<Program[]> => (await request('GET', '/api/nonprofit-programs')).programs),
    fill(ownStatements.fasb_958, {
      // Under fasb_958 the two usual statements lead to their non-profit counterparts, and both
      // land in the same view with a different report chosen.
      incomeStatement: () => openReport('activities'),
      balanceSheet: () => openReport('financial-position'),
    }),
  ],
};
