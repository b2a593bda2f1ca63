// How much of an estimate an invoice bills, the same in the preview and in the books.

/** Percentages that make up the whole may miss it by the cents that rounding took from each invoice. */
export function partToBill(askedCents: number, openCents: number, earlierInvoices: number): number {
  const roundedCents = (earlierInvoices + 1) / 2;
  return Math.abs(askedCents - openCents) <= roundedCents ? openCents : askedCents;
}
