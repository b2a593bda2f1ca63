// What the screens of estimates offer to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';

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
    { names: ['loadEstimates'], load: () => import('./estimates.ts') },
    { names: ['editEstimate', 'openNewEstimateModal'], load: () => import('./estimate-form.ts') },
    { names: ['openEstimateDetailModal'], load: () => import('./estimate-view.ts') },
    { names: ['loadCustomerEstimates'], load: () => import('./customer-estimates.ts') },
    { names: ['checkEstimateAcceptances'], load: () => import('./signatures.ts') },
    { names: ['loadScheduleForDetailView'], load: () => import('../schedule/schedule-view.ts') },
  ],
  owners: { estimate: async (id) => (await import('./estimate-view.ts')).openEstimateDetailModal(id) },
  quickActions: [
    { label: 'Estimate', group: 'Sales', run: async () => (await import('./estimate-form.ts')).openNewEstimateModal() },
  ],
  settings: [
    {
      section: 'invoice-branding',
      title: 'Signatures on estimates',
      show: async (container) => (await import('./acceptance-settings.ts')).showAcceptanceSettings(container),
    },
  ],
};
