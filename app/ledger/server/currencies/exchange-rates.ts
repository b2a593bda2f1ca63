// The installation's currencies and their daily rates, refreshed on demand from a public service. Documents keep the
// rate that they were written with.

import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';

/**
 * The codes are in upper case whatever was sent. The converted amount is rounded to two decimals,
 * except between equal currencies, where it is the amount itself.
 */
export interface Conversion {
  from: string;
  to: string;
  amount: number;
  convertedAmount: number;
  rate: number;
  /** The day of the rate. */
  date: string;
}

/**
 * When the time is up the request is aborted, which fetchRates turns into a refusal like any other
 * failure of the service.
 */
const timeoutMs = 10_000;
const usualAddress = 'https://api.exchangerate-api.com';

export async function readCurrencies(client: Runner): Promise<unknown[]> {
  const { rows } = await client.query('SELECT * FROM currencies WHERE is_active ORDER BY currency_code');
  return rows;
}

/** The rates of the newest day that has any; none and no day when there never were. */
export async function readLatestRates(
  client: Runner,
  baseCurrency: string,
): Promise<{ rates: Record<string, number>; date: string | null }> {
  // The subquery picks one day for the whole base currency. If EUR was last stored on 1 February
  // and GBP on 1 January, the answer holds EUR alone.
  const { rows } = await client.query<{ to_currency: string; rate: string; rate_date: string }>(
    `SELECT to_currency, rate, rate_date FROM exchange_rates
     WHERE from_currency = $1 AND rate_date = (SELECT max(rate_date) FROM exchange_rates WHERE from_currency = $1)
     ORDER BY to_currency`,
    [baseCurrency],
  );
  return {
    rates: Object.fromEntries(rows.map((row) => [row.to_currency, Number(row.rate)])),
    date: rows[0]?.rate_date ?? null,
  };
}

/** Stores the service's rates as today's and answers how many there were. Every company of the installation sees them. */
export async function refreshRates(baseCurrency: string): Promise<number> {
  // Comes before the service is asked, and accepts capitals only, so callers change the case
  // beforehand.
  if (!isCode(baseCurrency)) throw badRequest('The currency must be a code of three letters, such as USD.');
  // Number.isFinite doesn't convert, so a rate sent as the text "0.9" is dropped just like zero,
  // negative numbers and malformed codes.
  const rates = Object.entries(await fetchRates(baseCurrency)).filter(
    (entry): entry is [string, number] => isCode(entry[0]) && Number.isFinite(entry[1]) && Number(entry[1]) > 0,
  );
  const address = new URL(serviceAddress());
  // The nth code belongs to the nth rate. A second refresh on the same day overwrites the pairs it
  // brings and leaves the others; inserted and overwritten rows both count in the result.
  const { rowCount } = await database.query(
    `INSERT INTO exchange_rates (from_currency, to_currency, rate, rate_date, source)
     SELECT $1, code, rate, $2, $3 FROM unnest($4::text[], $5::numeric[]) AS fetched (code, rate)
     ON CONFLICT (from_currency, to_currency, rate_date) DO UPDATE SET rate = excluded.rate, source = excluded.source`,
    [baseCurrency, todayLocal(), address.hostname, rates.map(([code]) => code), rates.map(([, rate]) => rate)],
  );
  return rowCount;
}

/** Uses the stored rate of that direction from the latest day up to the date. */
export async function convert(client: Runner, query: Record<string, string | undefined>): Promise<Conversion> {
  const { from, to, amount: text, date = todayLocal() } = query;
  if (isEmptyField(from) || isEmptyField(to) || isEmptyField(text))
    throw badRequest('Missing required parameters: from, to, amount');
  const amount = Number(text);
  if (!Number.isFinite(amount)) throw badRequest('Invalid amount');
  const codes = { from: from!.toUpperCase(), to: to!.toUpperCase() };
  // Needs no stored rate and answers before the date is looked at, so a date in the query has no
  // effect here and today's is returned.
  if (codes.from === codes.to) return { ...codes, amount, convertedAmount: amount, rate: 1, date: todayLocal() };
  if (!isCalendarDate(date)) throw new Refusal(500, 'Failed to convert currency');
  // The database multiplies and rounds in numeric, which avoids the errors of binary fractions.
  // The newest row up to the date wins: with rates of 1 January and 1 February, 31 January uses
  // the first.
  const { rows } = await client.query<{ rate: string; rate_date: string; converted: string }>(
    `SELECT rate, rate_date, round($4::numeric * rate, 2) AS converted FROM exchange_rates
     WHERE from_currency = $1 AND to_currency = $2 AND rate_date <= $3
     ORDER BY rate_date DESC LIMIT 1`,
    [codes.from, codes.to, date, String(amount)],
  );
  if (!rows[0]) throw notFound(`No exchange rate found for ${from} to ${to}`);
  const { rate, rate_date, converted } = rows[0];
  return { ...codes, amount, convertedAmount: Number(converted), rate: Number(rate), date: rate_date };
}

async function fetchRates(baseCurrency: string): Promise<Record<string, unknown>> {
  // When the connection fails, fetch reports a general error and puts the real reason in its
  // cause, so that one is preferred for the details. The catch covers the request alone; an answer
  // without rates gets its own message below.
  const { rates } = await askService(baseCurrency).catch((error: Error) => {
    const { message } = (error.cause ?? error) as Error;
    throw new Refusal(500, 'Failed to refresh exchange rates', { details: message });
  });
  if (typeof rates !== 'object' || rates === null) throw new Refusal(500, 'Failed to fetch exchange rates from API');
  return fieldsOf(rates);
}

/**
 * The response's status is not looked at: an error in JSON is refused later for its missing rates,
 * and a body that isn't JSON rejects here. The time limit covers reading the body too.
 */
async function askService(baseCurrency: string): Promise<Record<string, unknown>> {
  const response = await fetch(`${serviceAddress()}/v4/latest/${encodeURIComponent(baseCurrency)}`, {
    signal: AbortSignal.timeout(timeoutMs),
  });
  return fieldsOf(await response.json());
}

/**
 * Read at each call rather than once at loading; an empty variable counts as unset.
 */
function serviceAddress(): string {
  return process.env.EXCHANGE_RATE_URL || usualAddress;
}

function isCode(text: string): boolean {
  return /^[A-Z]{3}$/.test(text);
}
