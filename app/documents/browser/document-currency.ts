// The currency of a document and its rate: how many units one US dollar buys. The books are kept in US dollars.
import { drawInPlace } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { ComboSelect } from '../../frame/browser/inputs/combo-select.ts';
import { askFor } from '../../frame/browser/latest.ts';
import { confirmDialog } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { isAborted, RequestError } from '../../frame/browser/request.ts';
import type { DocumentLines } from './document-lines.ts';
import { convert, currencyList, currencyOption, refreshRates } from './exchange-rates.ts';

export interface DocumentCurrencyOptions {
  /** Begins the ids of the fields that `totalsFields` draws. */
  prefix: string;
  /** How the document is called: 'invoice'. */
  document: string;
  /** Another currency was chosen, whose rate is still on its way. */
  onCurrency?(code: string): void;
  /** The rate stands in its field. After a change of the currency the prices have to be converted. */
  onRate?(isOtherCurrency: boolean): void;
}

export interface StoredCurrency {
  currency?: string | null;
  exchange_rate?: string | number | null;
}

const missingRate =
  'Exchange rate not available. Please click the refresh button next to the exchange rate field to load current rates.';

/** The currency of a form whose lines also have prices in it: they follow the currency and its rate. */
export function currencyOf(prefix: string, document: string, lines: DocumentLines): DocumentCurrency {
  const prices = lines.foreign!;
  return new DocumentCurrency({
    prefix,
    document,
    onCurrency: (code) => prices.show(code),
    onRate: (isOtherCurrency) => (isOtherCurrency ? prices.convertFromDollars() : prices.followRate()),
  });
}

export class DocumentCurrency {
  private readonly options: DocumentCurrencyOptions;
  private readonly select: HTMLSelectElement;
  private readonly rate: HTMLInputElement;
  private isStored = false;
  /** The rate could not be read, and 1 stands in its place. */
  private isGuess = false;

  constructor(options: DocumentCurrencyOptions) {
    const { prefix } = options;
    this.options = options;
    this.select = document.getElementById(`${prefix}Currency`) as HTMLSelectElement;
    this.rate = field(`${prefix}ExchangeRate`);
    ComboSelect.attach(this.select, { placeholder: 'Currency', allowClear: false });
    this.select.addEventListener('change', () => this.update());
    this.rate.addEventListener('input', () => {
      this.isGuess = false;
      this.sayRate();
      options.onRate?.(false);
    });
    field(`${prefix}RefreshRate`).addEventListener('click', () => this.refresh());
  }

  get code(): string {
    return this.select.value || 'USD';
  }

  /** Shows what a stored document has, or US dollars. */
  async fill(stored?: StoredCurrency): Promise<void> {
    askFor(this);
    this.isStored = stored !== undefined;
    this.isGuess = false;
    const currencies = await currencyList.load().catch(() => []);
    const code = stored?.currency || 'USD';
    const offered = currencies.some((currency) => currency.currency_code === code)
      ? currencies
      : [{ currency_code: code, currency_name: code, currency_symbol: code }, ...currencies];
    drawInPlace(this.select, offered.map(currencyOption));
    this.select.value = code;
    this.rate.value = code === 'USD' ? '1' : String(Number(stored?.exchange_rate) || 1);
    this.sayRate();
    this.showSection();
    this.options.onCurrency?.(code);
  }

  /** What the server stores. */
  read(): StoredCurrency {
    return { currency: this.code, exchange_rate: this.code === 'USD' ? '1' : this.rate.value.trim() };
  }

  /** To be asked before a save: ¥100,000 without a rate would be booked as $100,000. */
  async isCertain(): Promise<boolean> {
    const hasRate = Number(this.rate.value) > 0 && !this.isGuess;
    if (this.code === 'USD' || hasRate) return true;
    return confirmDialog({
      title: `No exchange rate for ${this.code}`,
      message: `The books would take 1 ${this.code} for 1 US dollar. Type the rate beside the currency, or load current rates.`,
      confirmText: 'Save at 1',
      cancelText: 'Back to the form',
      danger: true,
      unasked: true,
    });
  }

  /** Follows the chosen currency. Of overlapping requests the one for the currency now chosen wins. */
  async update(isOtherCurrency = true): Promise<void> {
    const { code, options } = this;
    const asking = askFor(this);
    this.showSection();
    if (isOtherCurrency) options.onCurrency?.(code);
    if (code === 'USD') {
      this.take('1', '');
      options.onRate?.(isOtherCurrency);
      return;
    }
    this.isGuess = true;
    try {
      const answer = await asking.answer(convert('USD', code, 1));
      if (!answer) return;
      const { rate, date } = answer;
      this.take(rate.toFixed(8), `1 USD = ${rate.toFixed(6)} ${code} (as of ${date})`);
      options.onRate?.(isOtherCurrency);
    } catch (error) {
      if (isAborted(error)) return;
      this.rate.value = '1';
      this.say(`How many ${code} does 1 USD buy?`);
      options.onRate?.(isOtherCurrency);
      if (error instanceof RequestError) showNotice(missingRate, 'warning');
      else showNotice('Failed to load exchange rate', 'error');
    }
  }

  /** Has current rates loaded. A stored document keeps its prices; what it is worth in dollars changes. */
  async refresh(): Promise<void> {
    const { code, options } = this;
    if (code === 'USD') {
      showNotice('USD is the base currency, no exchange rate needed', 'info');
      return;
    }
    if (this.isStored && !(await confirmDialog(newRateQuestion(options.document, code)))) return;
    try {
      showNotice(await refreshRates(), 'success');
    } catch (error) {
      if (!isAborted(error)) showNotice('Failed to refresh exchange rates', 'error');
      return;
    }
    await this.update(false);
  }

  private take(rate: string, sentence: string): void {
    this.isGuess = false;
    this.rate.value = rate;
    this.say(sentence);
  }

  private say(sentence: string): void {
    document.getElementById(`${this.options.prefix}ExchangeRateDisplay`)!.textContent = sentence;
  }

  /** Many are used to the rate the other way round. */
  private sayRate(): void {
    this.say(
      this.code !== 'USD' && Number(this.rate.value) > 0 ? `1 USD = ${this.rate.value.trim()} ${this.code}` : '',
    );
  }

  private showSection(): void {
    for (const part of ['ExchangeRateSection', 'InDollars'])
      document.getElementById(this.options.prefix + part)!.classList.toggle('hidden', this.code === 'USD');
  }
}

function newRateQuestion(document: string, code: string) {
  return {
    title: 'Load a new exchange rate?',
    message: `WARNING: Changing the exchange rate on an existing ${document} will change its USD-equivalent value.

The ${document} amount in ${code} will stay the same, but its value in USD will change.

Are you sure you want to update the exchange rate?`,
    confirmText: 'Update the rate',
  };
}
