// What stands below the lines of a document: discount, tax and currency on the way to the total. `DocumentLines` fills the
// figures, `DocumentCurrency` cares for the currency.
import { type Content, html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { onTaxCodeSelectChange } from '../../tax/browser/tax-codes.ts';

/**
 * Builds the markup for the figures under a document's lines and leaves the amounts empty for
 * other code to fill in. `totalsFields` lays out the rows and hands optional ones to `amountField`
 * and `currencyFields`. Every id starts with the caller's prefix, so code that looks up a figure
 * must use the same prefix: with 'invoice' the total is 'invoiceTotal'.
 */
export interface TotalsParts {
  /** The company's tax codes take over the rate; otherwise it is typed by hand. */
  taxCodes?: boolean;
  currency?: boolean;
  discount?: boolean;
  shipping?: boolean;
}

/**
 * The rate input is there with or without `taxCodes`; the flag adds the select before it and
 * points the label at that select instead.
 */
export function totalsFields(prefix: string, { taxCodes, currency, discount, shipping }: TotalsParts): Content {
  return html`<dl class="totals document-totals">
    <div><dt>Subtotal</dt><dd id="${prefix}Subtotal"></dd></div>
    ${discount && amountField(`${prefix}Discount`, 'Discount')}${shipping && amountField(`${prefix}Shipping`, 'Shipping')}
    <div><dt class="document-tax"><label for="${prefix}${taxCodes ? 'TaxCode' : 'TaxRate'}">Tax</label>
        ${
          taxCodes &&
          html`<select class="form-select" id="${prefix}TaxCode" @change=${() => onTaxCodeSelectChange(prefix)}></select>`
        }
        <span class="percent-field"><input class="form-input amount figure-field" id="${prefix}TaxRate" aria-label="Tax rate in percent"
          inputmode="decimal" placeholder="0" autocomplete="off"></span></dt>
      <dd id="${prefix}TaxAmount"></dd></div>
    <div class="total"><dt>Total</dt><dd id="${prefix}Total"></dd></div>
    ${currency && currencyFields(prefix)}
  </dl>`;
}

/**
 * `id` arrives with its prefix already on. An untouched field reads as an empty string, since 0.00
 * is only a placeholder.
 */
function amountField(id: string, label: string): Content {
  return html`<div><dt><label for=${id}>${label}</label></dt>
    <dd><input class="form-input amount-field" id=${id} inputmode="decimal" placeholder="0.00" autocomplete="off"></dd></div>`;
}

/**
 * The rate row and the dollar total start hidden, and the rate starts at 1. `ForeignPrices` reads
 * the rate from this input by its id, so prefix and suffix must stay in step with it.
 */
function currencyFields(prefix: string): Content {
  return html`<div><dt><label for="${prefix}Currency">Currency</label></dt>
      <dd class="document-currency"><select class="form-select" id="${prefix}Currency" name="currency"></select></dd></div>
    <div class="hidden" id="${prefix}ExchangeRateSection"><dt><label for="${prefix}ExchangeRate">Exchange rate</label></dt>
      <dd class="document-rate"><input class="form-input amount" id="${prefix}ExchangeRate" value="1" inputmode="decimal" autocomplete="off">
        <button type="button" class="row-button" id="${prefix}RefreshRate" title="Load current rates" aria-label="Load current rates">
          ${icon('repeat')}</button></dd></div>
    <div class="field-hint"><dt id="${prefix}ExchangeRateDisplay"></dt></div>
    <div class="hidden" id="${prefix}InDollars"><dt>In your books</dt><dd id="${prefix}DollarTotal"></dd></div>`;
}
