/*
 * Fills the currencies table from a fixed list of codes, with names and symbols taken from the
 * runtime's own Intl data. The list becomes three parallel arrays that one INSERT unnests into
 * rows, so their order must match.
 */
import type { Runner } from '../../../frame/server/database.ts';

/** The currencies in circulation (ISO 4217). */
const codes = `
  AED AFN ALL AMD ANG AOA ARS AUD AWG AZN BAM BBD BDT BGN BHD BIF BMD BND BOB BRL BSD BTN BWP BYN BZD CAD CDF CHF CLP
  CNY COP CRC CUP CVE CZK DJF DKK DOP DZD EGP ERN ETB EUR FJD FKP GBP GEL GHS GIP GMD GNF GTQ GYD HKD HNL HTG HUF IDR
  ILS INR IQD IRR ISK JMD JOD JPY KES KGS KHR KMF KPW KRW KWD KYD KZT LAK LBP LKR LRD LSL LYD MAD MDL MGA MKD MMK MNT
  MOP MRU MUR MVR MWK MXN MYR MZN NAD NGN NIO NOK NPR NZD OMR PAB PEN PGK PHP PKR PLN PYG QAR RON RSD RUB RWF SAR SBD
  SCR SDG SEK SGD SHP SLE SOS SRD SSP STN SVC SYP SZL THB TJS TMT TND TOP TRY TTD TWD TZS UAH UGX USD UYU UZS VES VND
  VUV WST XAF XCD XOF XPF YER ZAR ZMW`;

/** Adds what is missing; a currency that was renamed or switched off stays as it is. */
export async function seedCurrencies(client: Runner): Promise<void> {
  const names = new Intl.DisplayNames('en', { type: 'currency' });
  // Without trim the leading line break would yield an empty first code, on which Intl throws a
  // RangeError.
  const currencies = codes.trim().split(/\s+/);
  await client.query(
    `INSERT INTO currencies (currency_code, currency_name, currency_symbol)
     SELECT * FROM unnest($1::text[], $2::text[], $3::text[])
     ON CONFLICT DO NOTHING`,
    [currencies, currencies.map((code) => names.of(code) ?? code), currencies.map(symbolOf)],
  );
}

/**
 * Formats a zero just to pick out its currency part: USD gives $, and a currency without a symbol
 * gives its code.
 */
function symbolOf(code: string): string {
  const format = new Intl.NumberFormat('en', { style: 'currency', currency: code, currencyDisplay: 'narrowSymbol' });
  return format.formatToParts(0).find((part) => part.type === 'currency')?.value ?? code;
}
