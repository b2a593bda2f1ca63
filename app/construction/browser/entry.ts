// What builders find in the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * Nothing is fetched until one of these is called. A module is evaluated once however often it is
 * imported, so a view, a modal and a published name can share a loader without mounting anything
 * twice.
 */
const workspace = () => import('./construction.ts');
const job = () => import('./job.ts');
const jobForm = () => import('./job-form.ts');
const tagForms = () => import('./tag-forms.ts');
const payApp = () => import('./pay-app-form.ts');

/**
 * View and modal ids must match those the loaded modules mount, and published names must match
 * their exports: `cnTagBillModal` and `cnTagCost` both lead to the tag forms.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'construction',
      contentId: 'constructionContainer',
      title: 'Construction',
      icon: 'helmet',
      group: 'Sales',
      edition: 'construction',
      load: workspace,
    },
    {
      view: 'construction-job',
      contentId: 'cnJobDetail',
      title: 'Job',
      icon: 'helmet',
      edition: 'construction',
      load: job,
    },
  ],
  modals: [
    { id: 'cnJobModal', load: jobForm },
    { id: 'cnTagBillModal', load: tagForms },
    { id: 'cnTagHoursModal', load: tagForms },
    { id: 'cnPayAppModal', load: payApp },
    { id: 'cnCostsModal', load: () => import('./job-costs.ts') },
  ],
  published: [
    offer(workspace, 'loadConstructionDashboard', 'constructionShowTab', 'cnReloadJobs'),
    offer(job, 'cnOpenJob', 'cnReleaseRetainage'),
    offer(jobForm, 'cnOpenNewJob'),
    offer(tagForms, 'cnTagCost', 'cnTagHours'),
    offer(payApp, 'cnOpenPayApp'),
    offer(() => import('./cost-codes.ts'), 'cnSeedCodes', 'cnSubmitCode'),
  ],
};
