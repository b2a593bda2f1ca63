// What the mileage log offers to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * Importing this entry doesn't yet load the module behind a loader: that happens when the loader
 * is called, and with it the module's top-level code runs, which mounts its list or modal.
 */
const log = () => import('./mileage.ts');
const tripForm = () => import('./trip-form.ts');
const tripImport = () => import('./mileage-import.ts');

/**
 * The modal ids are those that the modules mount themselves, and the names in offer are their
 * exports. Whoever renames one there has to rename it here.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'mileage',
      contentId: 'mileageContent',
      title: 'Mileage',
      icon: 'place',
      group: 'Purchases',
      load: log,
    },
  ],
  modals: [
    { id: 'mileageModal', load: tripForm },
    { id: 'mileageExpenseModal', load: () => import('./trip-expense.ts') },
    { id: 'mileageImportModal', load: tripImport },
  ],
  published: [
    offer(log, 'deleteMileageLog', 'loadMileageLogs'),
    offer(
      tripForm,
      'calculateMileageDeduction',
      'closeMileageModal',
      'editMileageLog',
      'openMileageModal',
      'saveMileageLog',
    ),
    offer(tripImport, 'closeMileageImport', 'commitMileageImport', 'openMileageImport', 'previewMileageImport'),
  ],
  quickActions: [{ label: 'Trip', group: 'Purchases', run: async () => (await tripForm()).openMileageModal() }],
};
