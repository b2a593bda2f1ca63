// How a church's giving is going, as the API answers it.

export interface GivingSummary {
  year: number;
  /** By year, January first. */
  months: Record<string, number[]>;
  this_ytd: number;
  last_ytd: number;
  /** Null where nothing was given the year before. */
  change_percent: number | null;
  giving_units: number;
  average_per_unit: number;
}

export interface GivingByFund {
  from: string;
  to: string;
  funds: {
    id: number;
    name: string;
    restricted: boolean;
    total: string;
    gifts: number;
    donors: number;
    loose_cash: string;
  }[];
  total: number;
}

export interface LapsedMember {
  id: number;
  donor_name: string;
  envelope_number: string | null;
  email: string | null;
  phone: string | null;
  last_year_total: string;
  last_gift_date: string;
}
