// What tax codes offer to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';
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

export const entry: AreaEntry = {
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
};
