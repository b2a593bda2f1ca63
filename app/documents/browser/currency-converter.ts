// What an amount is in another currency, by the stored rates, and the settings' way to load today's.
import { draw, html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { readAmountField } from '../../frame/browser/inputs/amount-field.ts';
import { ComboSelect } from '../../frame/browser/inputs/combo-select.ts';
import { askFor } from '../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { isAborted } from '../../frame/browser/request.ts';
import { formatCents, getCurrencySymbol } from '../common/currency-symbols.ts';
import { convert, currencyList, currencyOption, refreshRates } from './exchange-rates.ts';

/**
 * The order counts, since convertCurrency takes the first as the source and the second as the
 * target. The ids are also those of the select elements in the dialog.
 */
const ends = [
  { id: 'convertFromCurrency', label: 'From', usual: 'USD' },
  { id: 'convertToCurrency', label: 'To', usual: 'EUR' },
];
/** Of overlapping conversions the newest is shown. */

mountModal({
  id: 'currencyConverterModal',
  title: 'Currency converter',
  size: 'small',
  body: html`<label class="field"><span>Amount</span>
      <input class="form-input amount-field" id="convertAmount" inputmode="decimal" autocomplete="off" data-unguarded
        @input=${convertCurrency}></label>
    <div class="form-grid">${ends.map(
      ({ id, label }) => html`<div class="field"><label class="field-label" for=${id}>${label}</label>
        <select id=${id} data-unguarded @change=${convertCurrency}></select></div>`,
    )}</div>
    <dl class="figures"><div><dt>Comes to</dt>
      <dd><span id="convertedCurrencySymbol"></span><span id="convertedAmount"></span></dd></div></dl>
    <p class="text-muted"><span id="convertRate"></span> <span id="convertDate"></span></p>`,
  // Each opening starts afresh with 100.00 from USD to EUR. The lists must be filled before
  // converting, because convertCurrency reads the currencies from the fields. A failed load is
  // swallowed, and the lists are then drawn from whatever currencyList.current() holds.
  async onOpen() {
    await currencyList.load().catch(() => []);
    for (const { id, usual } of ends) populateCurrencyDropdown(id, usual);
    field('convertAmount').value = '100.00';
    await convertCurrency();
  },
});
// Must come after mountModal, whose body contains these select elements.
for (const { id } of ends)
  ComboSelect.attach(document.getElementById(id) as HTMLSelectElement, { placeholder: 'Currency', allowClear: false });

export const openCurrencyConverter = (): Promise<boolean> => openModal('currencyConverterModal');

/**
 * Runs on opening and at every change of the amount or of a currency. It takes all its input from
 * the fields, so callers pass nothing.
 */
export async function convertCurrency(): Promise<void> {
  // Begun before the amount is checked, so that emptying the field also counts as the newest
  // request and an older answer can't replace the 0.00.
  const asking = askFor(convertCurrency);
  const [from, to] = ends.map(({ id }) => field(id).value) as [string, string];
  const cents = readAmountField(field('convertAmount'));
  const show = (id: string, text: string) => (document.getElementById(id)!.textContent = text);
  // An empty, unreadable, zero or negative amount is never sent to be converted.
  if (cents === null || cents <= 0) {
    show('convertedAmount', '0.00');
    return;
  }
  try {
    // The field is read in cents while convert takes whole units: 100.00 is read as 10000 and
    // passed on as 100.
    const answer = await asking.answer(convert(from, to, cents / 100));
    // Nothing comes back when a newer conversion has overtaken this one, and the display is left
    // to that one.
    if (!answer) return;
    const { convertedAmount, rate, date } = answer;
    // Rounded to whole cents first, so 92.347 becomes 9235. The pattern then strips everything
    // before the first digit or minus sign, because the symbol has an element of its own: €92.35
    // would become 92.35.
    show('convertedAmount', formatCents(Math.round(convertedAmount * 100), to).replace(/^[^\d−]+/, ''));
    show('convertedCurrencySymbol', getCurrencySymbol(to));
    // Six decimals keep small rates readable: 0.92 is shown as 0.920000.
    show('convertRate', `1 ${from} = ${rate.toFixed(6)} ${to}`);
    show('convertDate', formatDateDisplay(date));
  } catch (error) {
    // An aborted request is no failure to the user, so it passes without a notice.
    if (!isAborted(error)) showNotice('Conversion failed', 'error');
  }
}

export async function refreshAllExchangeRates(): Promise<void> {
  showNotice('Refreshing exchange rates...', 'info');
  try {
    // The text of the success notice is what refreshRates returns. Failures end in a notice too,
    // so the click handler doesn't reject.
    showNotice(await refreshRates(), 'success');
  } catch (error) {
    showFailure(error, '', 'Failed to refresh exchange rates');
  }
}

export function showCurrencySettings(container: HTMLElement): void {
  draw(
    container,
    html`<div class="setting"><div><strong>Exchange rates</strong>
        <p>Invoices and bills in other currencies take the newest stored rate. All companies share the rates.</p></div>
      <span class="toolbar"><button type="button" class="btn btn-quiet" @click=${openCurrencyConverter}>${icon('transfer')}Convert an amount</button>
        <button type="button" class="btn writes" @click=${refreshAllExchangeRates}>${icon('repeat')}Load current rates</button></span></div>`,
  );
}

/** Offers the active currencies. */
function populateCurrencyDropdown(selectId: string, chosen: string): void {
  // The options must be drawn before the value is set, since a select accepts only a value it has
  // an option for. If the chosen currency isn't among them, nothing is selected.
  const select = document.getElementById(selectId) as HTMLSelectElement;
  draw(select, currencyList.current().map(currencyOption));
  select.value = chosen;
}
