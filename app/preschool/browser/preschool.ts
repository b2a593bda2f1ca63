// A preschool's workspace, from the waitlist to the parents' tax return.
import { html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { mountTabbedView } from '../../frame/browser/tabbed-view.ts';
import { showContent } from '../../frame/browser/view.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import { psOpenCharge } from './billing/charge-form.ts';
import { onPreschoolChanged } from './changes.ts';
import { psOpenChild } from './children/child-form.ts';
import './help-tips.ts';

/**
 * The click handlers use `psShowTab` inside the very call that gives it its value. That works
 * because they read it on a click, long after the assignment; reading it while the options are
 * built would throw. A tab's module is imported through its `load`. `onTab` expects the `psEnroll`
 * button from `actions` to be in the page, and takes the primary look from it on the billing and
 * settings tabs.
 */
export const psShowTab = mountTabbedView('preschool', {
  prefix: 'ps',
  purpose: 'Enrollment, monthly tuition billing, subsidies and year-end care statements',
  actions: html`<button type="button" class="btn btn-quiet writes" @click=${() => psOpenCharge()}>${icon('add')}Charge</button>
    <button type="button" class="btn writes" @click=${() => psShowTab('billing')}>${icon('invoice')}Run Tuition Billing</button>
    <button type="button" class="btn btn-primary writes" id="psEnroll" @click=${() => psOpenChild()}>${icon('add')}Enroll Child</button>`,
  tabs: [
    { key: 'overview', title: 'Overview', load: () => import('./children/overview.ts') },
    { key: 'children', title: 'Children', load: () => import('./children/children.ts') },
    { key: 'families', title: 'Families', load: () => import('./billing/families.ts') },
    { key: 'billing', title: 'Billing', load: () => import('./billing/billing.ts') },
    { key: 'reports', title: 'Reports', load: () => import('./billing/reports.ts') },
    { key: 'setup', title: 'Rooms & Plans', load: () => import('./setup/setup.ts') },
    { key: 'settings', title: 'Settings', load: () => import('./setup/settings.ts') },
  ],
  follows: [onPreschoolChanged, onJournalChanged],
  // These tabs have a button of their own to press.
  onTab: (key) =>
    document.getElementById('psEnroll')!.classList.toggle('btn-primary', key !== 'billing' && key !== 'settings'),
});

/**
 * The name must be the `view` under which the area's entry lists this workspace, since that is how
 * `showContent` is told what to show.
 */
export const loadPreschoolDashboard = (): Promise<void> => showContent('preschool');
