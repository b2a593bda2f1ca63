// Pairs what companies have billed each other with what the other side has entered. Of all that could belong together, the
// closest amounts come first, then the closest dates, then the older records; each document is taken once.

export interface BilledDocument {
  id: number;
  companyId: number;
  /** The company that it is with. */
  partnerId: number;
  /** 'YYYY-MM-DD'. */
  date: string;
  cents: number;
}

export interface Tolerance {
  cents: number;
  days: number;
}

export interface DocumentPair<Document extends BilledDocument> {
  invoice: Document;
  bill: Document;
}

interface Candidate<Document extends BilledDocument> extends DocumentPair<Document> {
  cents: number;
  days: number;
}

export function pairDocuments<Document extends BilledDocument>(
  invoices: readonly Document[],
  bills: readonly Document[],
  tolerance: Tolerance,
): DocumentPair<Document>[] {
  const billsOfSides = Map.groupBy(bills, (bill) => `${bill.partnerId} ${bill.companyId}`);
  const invoicesOfSides = Map.groupBy(invoices, (invoice) => `${invoice.companyId} ${invoice.partnerId}`);
  return [...invoicesOfSides].flatMap(([sides, sold]) => pairOfSides(sold, billsOfSides.get(sides) ?? [], tolerance));
}

/** Invoices of one seller to one buyer, and the buyer's bills of that seller. */
function pairOfSides<Document extends BilledDocument>(
  invoices: readonly Document[],
  bills: readonly Document[],
  tolerance: Tolerance,
): DocumentPair<Document>[] {
  const byAmount = bills.toSorted((one, other) => one.cents - other.cents);
  const candidates: Candidate<Document>[] = [];
  for (const invoice of invoices) {
    for (let index = firstFrom(byAmount, invoice.cents - tolerance.cents); index < byAmount.length; index += 1) {
      const bill = byAmount[index]!;
      if (bill.cents > invoice.cents + tolerance.cents) break;
      const days = Math.abs(dayNumber(invoice.date) - dayNumber(bill.date));
      if (days <= tolerance.days) candidates.push({ invoice, bill, cents: Math.abs(invoice.cents - bill.cents), days });
    }
  }
  candidates.sort(
    (one, other) =>
      one.cents - other.cents ||
      one.days - other.days ||
      one.invoice.id - other.invoice.id ||
      one.bill.id - other.bill.id,
  );
  const taken = new Set<Document>();
  return candidates.flatMap(({ invoice, bill }) => {
    if (taken.has(invoice) || taken.has(bill)) return [];
    taken.add(invoice).add(bill);
    return [{ invoice, bill }];
  });
}

function firstFrom(documents: readonly BilledDocument[], cents: number): number {
  let [low, high] = [0, documents.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (documents[middle]!.cents < cents) low = middle + 1;
    else high = middle;
  }
  return low;
}

const dayNumber = (date: string) => Date.parse(date) / 86_400_000;
