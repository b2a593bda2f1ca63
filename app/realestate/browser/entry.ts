// What brokers and landlords find in the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * Each loader imports its module on first use; later calls get the same module, so its modals are
 * mounted only once. Importing is what mounts them, and so several modal ids below can share one
 * loader.
 */
const workspace = () => import('./realestate.ts');
const dealForm = () => import('./deals/deal-form.ts');
const dealSteps = () => import('./deals/deal-steps.ts');
const propertyForms = () => import('./properties/property-forms.ts');
const leaseForm = () => import('./properties/lease-form.ts');
const leaseSteps = () => import('./properties/lease-steps.ts');
const escrowForms = () => import('./properties/escrow-forms.ts');

/**
 * Ties ids and names to the loaders. A modal's id must be the one that its module passes to
 * mountModal, and a published name must be one that the module exports. When a modal moves to
 * another file, both its lines here have to follow. An owner of the kind deal is opened by its id,
 * once the workspace is loaded.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'real-estate',
      contentId: 'realEstateContainer',
      title: 'Real Estate',
      icon: 'key',
      group: 'Sales',
      edition: 'real_estate',
      load: workspace,
    },
  ],
  modals: [
    { id: 'reDealModal', load: dealForm },
    { id: 'reCloseModal', load: dealSteps },
    { id: 'reReceiveModal', load: dealSteps },
    { id: 'rePropertyModal', load: propertyForms },
    { id: 'reUnitModal', load: propertyForms },
    { id: 'reLeaseModal', load: leaseForm },
    { id: 'reCollectModal', load: leaseSteps },
    { id: 'reMoveOutModal', load: leaseSteps },
    { id: 'reRentModal', load: leaseSteps },
    { id: 'reTrustModal', load: escrowForms },
    { id: 'reEscrowModal', load: escrowForms },
  ],
  published: [
    offer(workspace, 'loadRealEstateDashboard', 'realEstateShowTab', 'reReloadDeals'),
    offer(dealForm, 'reOpenEditDeal', 'reOpenNewDeal'),
    offer(dealSteps, 'reFallThrough', 'reOpenCloseDeal', 'reOpenReceive', 'reReopenDeal', 'reSettleDifference'),
    offer(propertyForms, 'reOpenNewProperty', 'reOpenNewUnit'),
    offer(leaseForm, 'reOpenNewLease'),
    offer(leaseSteps, 'reCollectDeposit', 'reMoveOut', 'reRentInvoice'),
    offer(escrowForms, 'reOpenEmdDeposit', 'reOpenEmdRefund', 'reOpenTrustSetup'),
  ],
  owners: { deal: async (id) => (await workspace()).openDeal(id) },
};
