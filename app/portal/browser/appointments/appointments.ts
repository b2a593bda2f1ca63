// A company that works by appointment: its calendar, what it offers, and how customers book.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { mountTabbedView } from '../../../frame/browser/tabbed-view.ts';
import { onProductsChanged } from '../../../inventory/browser/changes.ts';
import { dovariOpenAppointmentModal } from './appointment-form.ts';
import { openBlockedTime } from './blocked-time-form.ts';
import { onAppointmentsChanged } from './changes.ts';
import { dovariOpenPlanModal } from './plan-forms.ts';
import { dovariOpenServiceModal } from './service-form.ts';

/**
 * Mounts the tabbed view for a company that works by appointment. A tab's module is imported when
 * its load runs, and onTab fills the empty span of the toolbar with the buttons that suit the tab.
 * Changes of appointments and of products are both followed, so the view hears of what the forms
 * have saved.
 */
export const dovariSwitchView = mountTabbedView('dovari', {
  prefix: 'dovari',
  actions: html`<span class="toolbar" id="dovariActions"></span>`,
  tabs: [
    { key: 'calendar', title: 'Calendar', load: () => import('./calendar.ts') },
    { key: 'appointments', title: 'Appointments', load: () => import('./appointment-list.ts') },
    { key: 'services', title: 'Services', load: () => import('./services.ts') },
    { key: 'plans', title: 'Plans', load: () => import('./plans.ts') },
    { key: 'settings', title: 'Settings', load: () => import('./settings.ts') },
  ],
  follows: [onAppointmentsChanged, onProductsChanged],
  onTab: (key) => draw(document.getElementById('dovariActions')!, actionsOf(key)),
});

/**
 * The calendar and the list of appointments fall through to the last return, and so would a tab
 * that is added without a case here.
 */
function actionsOf(tab: string): unknown {
  if (tab === 'services') return primary('Add Service', dovariOpenServiceModal);
  if (tab === 'plans') return primary('New plan', dovariOpenPlanModal);
  if (tab === 'settings') return nothing;
  return html`<button type="button" class="btn writes" @click=${() => openBlockedTime()}>Block time</button>
    ${primary('New appointment', dovariOpenAppointmentModal)}`;
}

/**
 * The arrow calls open without arguments. Passed directly, open would get the click event as its
 * first argument, and dovariOpenPlanModal would take that for a plan to edit.
 */
const primary = (text: string, open: () => unknown): TemplateResult =>
  html`<button type="button" class="btn btn-primary writes" @click=${() => open()}>${icon('add')}${text}</button>`;
