// What the screens of estimates offer to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * Registers the estimate area with the page, from its view and modals to its settings section.
 * Each module is named through a dynamic import inside a function, so reading this entry loads
 * none of them; a module comes in when its function is first called. The opener under owners has
 * the key that the form and the billing dialogs pass to findOwner to show an estimate again.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'estimates',
      contentId: 'estimatesContent',
      title: 'Estimates',
      icon: 'estimate',
      group: 'Sales',
      load: () => import('./estimates.ts'),
    },
  ],
  modals: [
    { id: 'estimateFormModal', load: () => import('./estimate-form.ts') },
    { id: 'estimateDetailModal', load: () => import('./estimate-view.ts') },
  ],
  published: [
    offer(() => import('./estimates.ts'), 'loadEstimates'),
    offer(() => import('./estimate-form.ts'), 'editEstimate', 'openNewEstimateModal'),
    offer(() => import('./estimate-view.ts'), 'openEstimateDetailModal'),
    offer(() => import('./customer-estimates.ts'), 'loadCustomerEstimates'),
    offer(() => import('./signatures.ts'), 'checkEstimateAcceptances'),
    offer(() => import('../schedule/schedule-view.ts'), 'loadScheduleForDetailView'),
  ],
  owners: { estimate: async (id) => (await import('./estimate-view.ts')).openEstimateDetailModal(id) },
  quickActions: [
    { label: 'Estimate', group: 'Sales', run: async () => (await import('./estimate-form.ts')).openNewEstimateModal() },
  ],
  settings: [
    {
      section: 'invoice-branding',
      title: 'Signatures on estimates',
      // The page hands over the container, and the settings module is fetched only when this
      // section is shown.
      show: async (container) => (await import('./acceptance-settings.ts')).showAcceptanceSettings(container),
    },
  ],
};
