// A tax code names the taxes of one kind of sale or purchase, such as GST and PST in one province. Each of its components
// is a percentage of the net amount and knows the accounts that its tax is posted to.

export interface TaxComponent {
  id: number;
  name: string;
  /** Percent, with three decimals at most. */
  rate: number;
  /** Owes the tax collected on sales. */
  liability_account_id: number | null;
  account_name: string | null;
  /** Tax on purchases is claimed back instead of being a cost. */
  recoverable: boolean;
  /** Holds the tax that is claimed back. */
  itc_account_id: number | null;
  itc_account_name: string | null;
  sort_order: number;
}

export interface TaxCode {
  id: number;
  code: string;
  name: string;
  description: string | null;
  is_active: boolean;
  is_default: boolean;
  components: TaxComponent[];
  /** Percent: the sum of its components. */
  total_rate: number;
}

export function sumRates(components: readonly Pick<TaxComponent, 'rate'>[]): number {
  // In thousandths: 0.1 + 0.2 is no 0.3 otherwise.
  return components.reduce((sum, { rate }) => sum + Math.round(rate * 1000), 0) / 1000;
}

/** '5' and '9.975': a rate as people read it, without its percent sign. */
export function formatTaxRate(rate: unknown): string {
  const percent = Number(rate);
  return String(Number.isFinite(percent) ? Math.round(percent * 1000) / 1000 : 0);
}

/** 'GST 5%', as journal lines and papers say it. */
export function taxLabel({ name, rate }: Pick<TaxComponent, 'name' | 'rate'>): string {
  return `${name} ${formatTaxRate(rate)}%`;
}
