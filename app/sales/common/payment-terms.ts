// How long customers have to pay, and the company its vendors.

export const usualTerms = [
  'Due on receipt',
  'Net 7',
  'Net 10',
  'Net 15',
  'Net 20',
  'Net 30',
  'Net 45',
  'Net 60',
  'Net 90',
];

/** Terms that the company has defined itself. */
export interface NamedTerms {
  term_name: string | null;
  net_days: number | null;
}

/** Null for terms that name no number of days. */
export function daysOfTerms(terms: string, named: readonly NamedTerms[]): number | null {
  const days = named.find((each) => each.term_name === terms)?.net_days;
  if (days != null) return days;
  if (/^due on receipt$/i.test(terms)) return 0;
  const [, net] = /^net (\d{1,3})$/i.exec(terms) ?? [];
  return net === undefined ? null : Number(net);
}
