// A builder's workspace: jobs, and the codes by which their costs are told apart.
import { html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { mountTabbedView } from '../../frame/browser/tabbed-view.ts';
import { showContent } from '../../frame/browser/view.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import { jobsChanged, onJobsChanged } from './changes.ts';
import './help-tips.ts';
import { cnOpenNewJob } from './job-form.ts';

/**
 * Each tab's code is imported when its `load` is called. The view follows the journal as well as
 * the jobs, because a posting can change what a job has billed without any job being edited.
 */
export const constructionShowTab = mountTabbedView('construction', {
  prefix: 'cn',
  actions: html`<button type="button" class="btn btn-primary writes" @click=${() => cnOpenNewJob()}>${icon('add')}New Job</button>`,
  tabs: [
    { key: 'jobs', title: 'Jobs', load: () => import('./jobs.ts') },
    { key: 'codes', title: 'Cost Codes', load: () => import('./cost-codes.ts') },
  ],
  follows: [onJobsChanged, onJournalChanged],
});

export const loadConstructionDashboard = (): Promise<void> => showContent('construction');
/**
 * This announces a change instead of reading the list itself, so an open job page, which follows
 * the same announcement, hears it too.
 */
export const cnReloadJobs = (): Promise<void> => jobsChanged();
