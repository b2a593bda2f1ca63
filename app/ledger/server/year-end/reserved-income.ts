// Some income belongs to a purpose, such as what donors have restricted. Areas that know of such income carry it into accounts
// of its own when a year is closed; the rest goes where the result always does.
import type { Transaction } from '../../../frame/server/database.ts';
import type { EntryHeader } from '../journal/posting.ts';

export interface YearClosing {
  companyId: number;
  userId: number | null;
  /** The first day whose income is carried over; null for all up to the year end. */
  coversFrom: string | null;
  yearEnd: string;
  /** Of every entry of the closing: reopening the year takes them all back. */
  header: EntryHeader;
}

/** Posts its part of the closing, and answers how much income that has carried over, in cents. */
type Carrier = (client: Transaction, closing: YearClosing) => Promise<number>;

const carriers = new Set<Carrier>();

/** For an area's `connect`. The company's accounts are locked by then, so the area creates those that it needs earlier. */
export function beforeYearCloses(carrier: Carrier): void {
  carriers.add(carrier);
}

export async function carryReservedIncome(client: Transaction, closing: YearClosing): Promise<number> {
  let cents = 0;
  for (const carry of carriers) cents += await carry(client, closing);
  return cents;
}
