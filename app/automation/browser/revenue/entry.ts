// What contract revenue offers to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';
import { fill } from '../../../frame/browser/places.ts';
import { sellingPrices as productPrices } from '../../../inventory/browser/places.ts';

const screen = () => import('./revenue.ts');
const contractForm = () => import('./contract-form.ts');
const obligations = () => import('./obligations.ts');
const obligationForm = () => import('./obligation-form.ts');
const progress = () => import('./progress-forms.ts');
const modifications = () => import('./modifications.ts');
const modificationForm = () => import('./modification-form.ts');
const estimates = () => import('./estimates.ts');
const estimateForm = () => import('./estimate-form.ts');
const bindings = () => import('./invoice-bindings.ts');
const bindingForm = () => import('./binding-form.ts');
const disclosures = () => import('./disclosures.ts');
const sellingPrices = () => import('./selling-prices.ts');

export const entry: AreaEntry = {
  views: [
    {
      view: 'revenue-recognition',
      contentId: 'revenueRecognitionContent',
      title: 'Revenue Recognition',
      icon: 'trend',
      group: 'Accounting',
      load: screen,
    },
  ],
  modals: [
    { id: 'revRecContractModal', load: contractForm },
    { id: 'revRecObligationsModal', load: obligations },
    { id: 'revRecObligationFormModal', load: obligationForm },
    { id: 'revRecProgressModal', load: progress },
    { id: 'revRecMilestoneModal', load: progress },
    { id: 'revRecModsListModal', load: modifications },
    { id: 'revRecModificationModal', load: modificationForm },
    { id: 'revRecVCModal', load: estimates },
    { id: 'revRecVCFormModal', load: estimateForm },
    { id: 'revRecBindingsModal', load: bindings },
    { id: 'revRecBindingFormModal', load: bindingForm },
    { id: 'productSSPModal', load: sellingPrices },
  ],
  published: [
    {
      names: [
        'deleteRevRecContract',
        'loadRevRecContracts',
        'loadRevRecDashboard',
        'loadRevRecDisclosures',
        'loadRevRecGuide',
        'loadRevRecPending',
        'postAllPendingRevRec',
        'postRevRecEntry',
        'showRevRecTab',
      ],
      load: screen,
    },
    { names: ['addRevRecMilestone', 'openRevRecContractModal'], load: contractForm },
    { names: ['runRevRecAllocation', 'viewRevRecObligations'], load: obligations },
    { names: ['openRevRecObligationModal'], load: obligationForm },
    { names: ['openRevRecModificationsList'], load: modifications },
    { names: ['openRevRecModificationWizard'], load: modificationForm },
    { names: ['openRevRecVarConsiderationList'], load: estimates },
    { names: ['openRevRecVCFormModal'], load: estimateForm },
    { names: ['openRevRecInvoiceBindings'], load: bindings },
    { names: ['openRevRecBindingFormModal'], load: bindingForm },
    { names: ['refreshDisclosures', 'setDisclosureGrouping'], load: disclosures },
    {
      names: [
        'loadProductSSPCells',
        'loadProductSSPCurrent',
        'loadProductSSPHistory',
        'openProductSSPModal',
        'recomputeProductSSP',
        'saveProductSSP',
      ],
      load: sellingPrices,
    },
  ],
  fills: [
    fill(productPrices, {
      fillColumn: async () => (await sellingPrices()).loadProductSSPCells(),
      open: async (productId) => (await sellingPrices()).openProductSSPModal(productId),
    }),
  ],
  owners: { 'revenue contract': async (id) => (await obligations()).viewRevRecObligations(id) },
};
