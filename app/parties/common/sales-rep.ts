import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

export interface SalesRep {
  id: number;
  name: string;
  initials: string | null;
  rep_type: string | null;
  email: string | null;
  phone: string | null;
  default_commission_percent: string | null;
  notes: string | null;
  /** The vendor through whom the rep is paid. Lists also name it. */
  vendor_id: number | null;
  linked_vendor_name?: string | null;
  linked_vendor_is_1099?: boolean | null;
  is_active: boolean;
}

/** What became of the bookings of a rep who has got a new percent. */
export interface AppliedPercent {
  bookings_updated: number;
  /** Days are locked, or lines reconciled: there the books keep the former share. */
  bookings_differing: number;
  reopenedYears: ReopenedYear[];
}
