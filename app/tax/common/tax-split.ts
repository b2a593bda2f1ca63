// How tax divides, in whole cents and the same on server and page: the tax of a document over the codes of its lines, the
// tax of a code over its components, and an amount that was typed into its net and its taxes.
import { shareCents, sumPercentages } from '../../frame/common/money.ts';
import { sumRates, type TaxCode, type TaxComponent } from './tax-codes.ts';

export interface TaxedLine {
  /** The line's amount, below 0 where it takes something back. */
  cents: number;
  /** The whole rate of the line; 0 where it is untaxed. */
  percent: number | string;
  /** Null when the rate was typed by hand. */
  taxCodeId: number | null;
}

/** The part of a document's tax that one code caused, or the rates typed by hand. */
export interface CodeTax {
  taxCodeId: number | null;
  cents: number;
}

/**
 * The tax of a document by code. Together it is `sumPercentages` of the lines to the cent: what rounding each code leaves
 * over goes to the largest tax.
 */
export function taxByCode(lines: readonly TaxedLine[]): CodeTax[] {
  const taxed = lines.filter(({ percent }) => Number(percent) !== 0);
  const taxes = [...Map.groupBy(taxed, ({ taxCodeId }) => taxCodeId)].map(([taxCodeId, ofCode]) => ({
    taxCodeId,
    cents: sumPercentages(ofCode),
  }));
  return fittedTo(sumPercentages(taxed), taxes).filter(({ cents }) => cents !== 0);
}

/**
 * A tax that is already fixed, divided over the components of its code by their rates; the last one takes what is left.
 * Components without a share are left out. Empty for a code without rates.
 */
export function splitTax<Component extends Pick<TaxComponent, 'rate'>>(
  taxCents: number,
  components: readonly Component[],
): { component: Component; cents: number }[] {
  const rated = components.filter(({ rate }) => rate > 0);
  const wholeRate = sumRates(rated);
  const sign = Math.sign(taxCents);
  let left = Math.abs(taxCents);
  const shares = rated.map((component, index) => {
    const share = index === rated.length - 1 ? left : shareCents(Math.abs(taxCents), component.rate, wholeRate);
    // Many small shares that are all rounded up come to more than there is.
    const cents = Math.min(share, left);
    left -= cents;
    return { component, cents: sign * cents };
  });
  return shares.filter(({ cents }) => cents !== 0);
}

/** An amount as a tax code divides it. */
export interface AmountSplit {
  netCents: number;
  /** One for each component, in their order. */
  componentCents: number[];
}

/** Null when the code has no rates. Each component is a part of the net amount, none of another's tax. */
export function splitAmount(
  amountCents: number,
  { components }: Pick<TaxCode, 'components'>,
  includesTax: boolean,
): AmountSplit | null {
  const wholeRate = sumRates(components);
  if (wholeRate <= 0) return null;
  const netCents = includesTax ? shareCents(amountCents, 100, 100 + wholeRate) : amountCents;
  const taxes = components.map(({ rate }) => ({ cents: sumPercentages([{ cents: netCents, percent: rate }]) }));
  const fitted = includesTax ? fittedTo(amountCents - netCents, taxes) : taxes;
  return { netCents, componentCents: fitted.map(({ cents }) => cents) };
}

/** The parts with their sum made the total: the largest takes the difference, the first of equal ones. */
function fittedTo<Part extends { cents: number }>(totalCents: number, parts: readonly Part[]): Part[] {
  const rest = totalCents - parts.reduce((sum, { cents }) => sum + cents, 0);
  const largest = parts.reduce((size, { cents }) => Math.max(size, Math.abs(cents)), 0);
  const place = parts.findIndex(({ cents }) => Math.abs(cents) === largest);
  return parts.map((part, index) => (index === place ? { ...part, cents: part.cents + rest } : part));
}
