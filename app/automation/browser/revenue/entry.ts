// What contract revenue offers to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { fill } from '../../../frame/browser/places.ts';
import { sellingPrices as productPrices } from '../../../inventory/browser/places.ts';

/**
 * Tells the page which view, dialogs and functions this area has, without loading their code. Each
 * constant wraps a dynamic import, so a module is fetched when it is first needed and reused from
 * then on. The tables below connect ids and function names with these loaders. The names are plain
 * text there, so they have to match what the modules mount and export.
 */
const screen = () => import('./revenue.ts');
const contractForm = () => import('./contract-form.ts');
const obligations = () => import('./obligations.ts');
const obligationForm = () => import('./obligation-form.ts');
/**
 * One module holds two dialogs, so this loader stands behind two modal ids below.
 */
const progress = () => import('./progress-forms.ts');
const modifications = () => import('./modifications.ts');
const modificationForm = () => import('./modification-form.ts');
const estimates = () => import('./estimates.ts');
const estimateForm = () => import('./estimate-form.ts');
const bindings = () => import('./invoice-bindings.ts');
const bindingForm = () => import('./binding-form.ts');
const disclosures = () => import('./disclosures.ts');
const sellingPrices = () => import('./selling-prices.ts');

/**
 * A dialog's module mounts it as it loads, so the id here has to equal the one it gives to
 * mountModal, as with revRecBindingFormModal. A function renamed in its module has to be renamed
 * in the offer too, or the page asks for an export that isn't there.
 */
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
    offer(
      screen,
      'deleteRevRecContract',
      'loadRevRecContracts',
      'loadRevRecDashboard',
      'loadRevRecDisclosures',
      'loadRevRecGuide',
      'loadRevRecPending',
      'postAllPendingRevRec',
      'postRevRecEntry',
      'showRevRecTab',
    ),
    offer(contractForm, 'addRevRecMilestone', 'openRevRecContractModal'),
    offer(obligations, 'runRevRecAllocation', 'viewRevRecObligations'),
    offer(obligationForm, 'openRevRecObligationModal'),
    offer(modifications, 'openRevRecModificationsList'),
    offer(modificationForm, 'openRevRecModificationWizard'),
    offer(estimates, 'openRevRecVarConsiderationList'),
    offer(estimateForm, 'openRevRecVCFormModal'),
    offer(bindings, 'openRevRecInvoiceBindings'),
    offer(bindingForm, 'openRevRecBindingFormModal'),
    offer(disclosures, 'refreshDisclosures', 'setDisclosureGrouping'),
    offer(
      sellingPrices,
      'loadProductSSPCells',
      'loadProductSSPCurrent',
      'loadProductSSPHistory',
      'openProductSSPModal',
      'recomputeProductSSP',
      'saveProductSSP',
    ),
  ],
  fills: [
    fill(productPrices, {
      // Fills a place that the inventory area provides, so product prices can appear there while
      // their module is loaded only when the column is filled or a product is opened.
      fillColumn: async () => (await sellingPrices()).loadProductSSPCells(),
      open: async (productId) => (await sellingPrices()).openProductSSPModal(productId),
    }),
  ],
  owners: { 'revenue contract': async (id) => (await obligations()).viewRevRecObligations(id) },
};
