// Currencies and their daily rates in the page. A rate says how many units of the second currency one of the first buys.
import { html } from '../../frame/browser/draw.ts';
import { SharedList } from '../../frame/browser/lists.ts';
import { RequestError, request } from '../../frame/browser/request.ts';

export interface Currency {
  currency_code: string;
  currency_name: string;
  currency_symbol: string;
}

export interface Conversion {
  rate: number;
  convertedAmount: number;
  /** The day of the rate. */
  date: string;
}

export const currencyList = new SharedList<Currency>({ path: '/api/currencies' });

/** 'EUR - Euro (€)'. */
export function currencyOption({ currency_code: code, currency_name: name, currency_symbol: symbol }: Currency) {
  return html`<option value=${code}>${code} - ${name} (${symbol})</option>`;
}

/** By '<from>_<to>'. */
const knownRates = new Map<string, number>();

export function convert(from: string, to: string, amount: number): Promise<Conversion> {
  const query = new URLSearchParams({ from, to, amount: String(amount) });
  return request<Conversion>('GET', `/api/exchange-rates/convert?${query}`);
}

/** For forms that need a rate without showing it. Null when none can be had. */
export async function fetchExchangeRate(from: string, to: string): Promise<number | null> {
  if (from === to) return 1;
  const key = `${from}_${to}`;
  const known = knownRates.get(key);
  if (known !== undefined) return known;
  try {
    const { rate } = await convert(from, to, 1);
    knownRates.set(key, rate);
    return rate;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    return null;
  }
}

/** Has the server ask the rate service, and answers what it says of that. */
export async function refreshRates(): Promise<string> {
  const { message } = await request<{ message: string }>('POST', '/api/exchange-rates/refresh', {
    baseCurrency: 'USD',
  });
  knownRates.clear();
  return message;
}
