// What preschools find in the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * A loader is a function, so its module is fetched when the view or modal is wanted and not
 * together with this entry; the module system gives repeated calls the same instance.
 */
const workspace = () => import('./preschool.ts');
const childForm = () => import('./children/child-form.ts');
const chargeForm = () => import('./billing/charge-form.ts');
const setup = () => import('./setup/setup-forms.ts');

/**
 * The modal ids and the names given to `offer` are plain strings. `psRoomModal` must match the id
 * mounted in setup-forms.ts, and `psShowTab` an export of the workspace, so rename both sides
 * together.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'preschool',
      contentId: 'preschoolContainer',
      title: 'Preschool & Childcare',
      icon: 'blocks',
      group: 'Sales',
      edition: 'preschool',
      load: workspace,
    },
  ],
  modals: [
    { id: 'psChildModal', load: childForm },
    { id: 'psWithdrawModal', load: childForm },
    { id: 'psChargeModal', load: chargeForm },
    { id: 'psRoomModal', load: setup },
    { id: 'psPlanModal', load: setup },
  ],
  published: [
    offer(workspace, 'loadPreschoolDashboard', 'psShowTab'),
    offer(childForm, 'psEnrollFromWaitlist', 'psOpenChild', 'psQuickFamily', 'psWithdraw'),
    offer(chargeForm, 'psDeleteCharge', 'psOpenCharge'),
    offer(() => import('./billing/billing.ts'), 'psCommitRun', 'psPreviewRun'),
    offer(setup, 'psOpenPlan', 'psOpenRoom'),
    offer(() => import('./setup/settings.ts'), 'psSaveSettings'),
  ],
};
