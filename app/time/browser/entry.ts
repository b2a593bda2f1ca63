// What recorded hours and the time clock offer to the page.

import { type AreaEntry, type FunctionNames, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';
import { showTimeClock } from '../../payroll/browser/places.ts';

/**
 * Registers the area's view, dialogs, published functions and settings section without loading the
 * code behind them. Each constant here is a function that imports a module when called, and the
 * lists below pass these functions on uncalled. The browser keeps a module once it is loaded, so
 * later calls get the same one with its state. A dialog, a published function and a filled place
 * can thus share one module's variables.
 */
const timeTracking = () => import('./tracking/time-tracking.ts');
const entryForm = () => import('./tracking/entry-form.ts');
const entryLists = () => import('./tracking/entry-lists.ts');
const timer = () => import('./tracking/timer.ts');
const punchPanel = () => import('./punch/punch-panel.ts');
const clockSettings = () => import('./clock-settings/clock-settings.ts');
const employeeTab = () => import('./clock-settings/employee-tab.ts');

/** An object for code outside of the bundle, whose module loads when one of its functions is first called. */
function later<Module>(load: () => Promise<Module>, ...names: FunctionNames<Module>[]): Record<string, unknown> {
  const call =
    (name: string) =>
    async (...values: unknown[]) =>
      ((await load()) as Record<string, (...values: unknown[]) => unknown>)[name]!(...values);
  // The names are property names on the published object and export names in the module alike, so
  // renaming an export means changing it here and wherever outside code calls it.
  return Object.fromEntries(names.map((name) => [name, call(name)]));
}

/**
 * Two dialogs may name the same loader, as timeEntryModal and quickProjectModal do, because one
 * module looks after both. A new dialog needs its id listed here beside the module that mounts it.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'time-tracking',
      contentId: 'timeTracking',
      title: 'Time Tracking',
      icon: 'clock',
      group: 'Payroll',
      load: timeTracking,
    },
  ],
  modals: [
    { id: 'timeEntryModal', load: entryForm },
    { id: 'quickProjectModal', load: entryForm },
    { id: 'clockInModal', load: punchPanel },
    { id: 'clockOutModal', load: punchPanel },
    { id: 'pairKioskModal', load: clockSettings },
  ],
  published: [
    offer(timeTracking, 'applyTimeTrackingFilters', 'loadTimeTrackingFilters', 'showTimeTrackingView'),
    offer(
      entryForm,
      'applyProjectRate',
      'closeTimeEntryModal',
      'editTimeEntry',
      'filterTimeEntryProjects',
      'openTimeEntryModal',
      'saveQuickAddProject',
      'saveTimeEntry',
      'showQuickAddCustomerModal',
      'startTimerFromModal',
      'updateTimeEntryTotal',
    ),
    offer(entryLists, 'deleteTimeEntry', 'renderTimeEntryRows'),
    offer(
      timer,
      'checkActiveTimer',
      'startTimerDisplay',
      'stopActiveTimer',
      'stopAllTimers',
      'stopTimerDisplay',
      'updateTimerDisplay',
    ),
  ],
  publishedAtOnce: {
    TimeClockMobile: later(punchPanel, 'mount', 'openClockIn', 'openClockOut', 'closeModal'),
    TimeClockApprovals: later(
      () => import('./review/approvals.ts'),
      'show',
      'toggleSelect',
      'approveOne',
      'rejectOne',
      'bulkApprove',
      'approveEmployeeWeek',
      'openPhoto',
      'editPunch',
      'openExport',
    ),
    TimeClockSettings: later(
      clockSettings,
      'init',
      'saveRules',
      'openPairDevice',
      'unpairDevice',
      'setPin',
      'removePin',
      'punchLink',
      'regeneratePunchLink',
      'revokePunchLink',
      'copyPunchUrl',
      'showQR',
    ),
    EmpTimeClockTab: later(
      employeeTab,
      'render',
      'renderEmpty',
      'setPin',
      'removePin',
      'regenLink',
      'revokeLink',
      'copyUrl',
      'showQR',
    ),
  },
  fills: [
    fill(showTimeClock, async (employeeId) => {
      // The same module that EmpTimeClockTab uses, so the published actions work on the employee
      // drawn here.
      const tab = await employeeTab();
      // null stands for an employee who isn't saved yet and gets the message to save first; any
      // number is drawn as an id.
      return employeeId === null ? tab.renderEmpty() : tab.render(employeeId);
    }),
  ],
  quickActions: [{ label: 'Time entry', group: 'Payroll', run: async () => (await entryForm()).openTimeEntryModal() }],
  settings: [
    {
      section: 'time-clock',
      title: 'Kiosks, PINs and rules',
      isOffered: isAtHome,
      // Loads the settings module when the section is shown, then lets init fill the container it
      // is given.
      show: async (container) => (await clockSettings()).init(container),
    },
  ],
};
