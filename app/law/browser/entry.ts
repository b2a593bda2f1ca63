// What law firms find in the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * These are functions so that a module is fetched only when one of them is called. Calling one
 * again gives the module that is already loaded, which is why views, offers and owners can share
 * them.
 */
const workspace = () => import('./workspace.ts');
const matter = () => import('./matters/matter.ts');
const matterForms = () => import('./matters/matter-forms.ts');
const costs = () => import('./matters/cost-forms.ts');
const trustForms = () => import('./trust/trust-forms.ts');

/**
 * The names in `offer` are text, so renaming a function such as `lfOpenTagCost` means changing it
 * here as well. A trust posting opens through the workspace, which is loaded first and then given
 * the id.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'law-firm',
      contentId: 'lawFirmContainer',
      title: 'Law Firm',
      icon: 'scales',
      group: 'Sales',
      edition: 'law_firm',
      load: workspace,
    },
    { view: 'matter', contentId: 'matterContent', title: 'Matter', icon: 'scales', edition: 'law_firm', load: matter },
  ],
  published: [
    offer(workspace, 'lawFirmShowTab', 'loadLawFirmDashboard'),
    offer(matter, 'lfOpenMatterDetail'),
    offer(() => import('./matters/intake.ts'), 'lfOpenNewMatterModal'),
    offer(matterForms, 'lfBillWip', 'lfChangeStatus', 'lfQuickTime'),
    offer(costs, 'lfOpenDistribute', 'lfOpenSettlement', 'lfOpenTagCost'),
    offer(trustForms, 'lfOpenAdjustment', 'lfOpenDeposit', 'lfOpenDrawdown', 'lfOpenOutflow', 'lfOpenTrustSetup'),
  ],
  owners: { 'trust posting': async (id) => (await workspace()).openTrustPosting(id) },
};
