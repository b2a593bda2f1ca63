// What tax codes offer to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { registerTaxCodes } from '../../ledger/browser/places.ts';
import { formatTaxRate } from '../common/tax-codes.ts';
import {
  getActiveTaxCodes,
  getTaxCodeById,
  loadTaxCodes,
  onTaxCodeSelectChange,
  populateTaxCodeSelects,
  registerTaxCodeOptions,
  setTaxCodeSelection,
  splitAmountByTaxCode,
} from './tax-codes.ts';

/**
 * The settings module comes only by dynamic import: when the modal is needed, when one of the
 * offered names is called, or when the section is shown. All three name the same module, which is
 * evaluated once, so its modal is mounted once. The names given to offer must match that module's
 * exports. What forms need at once comes from tax-codes.ts, which is loaded with this entry.
 */
export const entry: AreaEntry = {
  modals: [{ id: 'taxCodeModal', load: () => import('./tax-code-settings.ts') }],
  published: [
    offer(
      () => import('./tax-code-settings.ts'),
      'addTaxComponentRow',
      'deactivateTaxCode',
      'loadTaxCodesSettings',
      'openTaxCodeModal',
      'saveTaxCode',
      'seedCanadianTaxCodes',
      'setDefaultTaxCode',
      'updateTaxCodeCombinedRate',
    ),
  ],
  fills: [
    fill(registerTaxCodes, {
      active: getActiveTaxCodes,
      load: loadTaxCodes,
      options: registerTaxCodeOptions,
      split: splitAmountByTaxCode,
    }),
  ],
  publishedAtOnce: {
    formatTaxRate,
    getActiveTaxCodes,
    getTaxCodeById,
    loadTaxCodes,
    onTaxCodeSelectChange,
    populateTaxCodeSelects,
    registerTaxCodeOptions,
    setTaxCodeSelection,
    splitAmountByTaxCode,
  },
  settings: [
    {
      section: 'sales-tax',
      title: 'Tax codes',
      // showTaxCodes draws into the container and then fetches the list itself.
      show: async (container) => (await import('./tax-code-settings.ts')).showTaxCodes(container),
    },
  ],
};
