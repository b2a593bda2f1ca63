// What the integrations screen reads, once for server and page.

export interface ListedConnection {
  id: number;
  /** 'pending' until it is allowed at the provider, 'active', or 'disconnected'. */
  status: string;
  display_name: string | null;
  last_synced_at: string | null;
  last_error: string | null;
}

export interface CatalogEntry {
  slug: string;
  name: string;
  category: string;
  icon: string | null;
  short_description: string | null;
  auth_type: string;
  direction: string;
  docs_url: string | null;
  status: string;
  /** Where it is set up, unless it is connected here. */
  setup_hint: string | null;
  connectable: boolean;
  connections: ListedConnection[];
}

export interface MappingField {
  /** Its key; 'method_accounts.stripe' for a member of a nested field. */
  field: string;
  label: string;
  required: boolean;
  allowed_types: readonly string[];
  /** A heading for several of them. */
  group?: string;
}

export interface MappingQuestion {
  key: string;
  type: 'boolean' | 'text';
  /** Unless it says false, nothing is saved without an answer. */
  required?: boolean;
  label: string;
  help: string;
}

export interface MappingForm {
  /** Null until somebody has saved one. */
  mapping: Record<string, unknown> | null;
  suggested: Record<string, number | null>;
  options: Record<string, unknown>;
  questions: readonly MappingQuestion[];
  updated_at: string | null;
  fields: MappingField[];
  accounts: { id: number; account_number: string | null; account_name: string; account_type: string }[];
  hint: string | null;
}

/** A sold line that no product was found for. */
export interface UnmatchedLine {
  external_id: string | null;
  name: string;
  quantity: number;
}

export interface SkippedItem {
  id: number;
  event_type: string;
  status: 'skipped' | 'failed';
  error_message: string | null;
  occurred_at: string | null;
  processed_at: string | null;
  stock_unmatched: UnmatchedLine[] | null;
  reference: string | null;
  external_id: string | null;
}

/** A client of a service who may be a customer that is on file already. */
export interface WaitingContact {
  id: number;
  external_id: string;
  external_name: string | null;
  external_email: string | null;
  external_postcode: string | null;
  candidates: { id: number; customer_name: string; email: string | null; zip: string | null }[];
  /** A word for why nobody but people can tell. */
  basis: string | null;
  status: string;
  created_at: string;
}

export interface SyncCounts {
  posted: number;
  skipped: number;
  failed: number;
}

export interface SyncRun {
  sync_type: string;
  sync_direction: string;
  /** What began it: 'launch', 'auto', 'manual' or a word of the caller. */
  trigger_source: string;
  /** 'success', or another word that the list shows. */
  status: string;
  records_processed: number;
  records_created: number;
  records_skipped: number;
  records_failed: number;
  error_message: string | null;
}

export interface SyncLogEntry extends SyncRun {
  started_at: string;
  completed_at: string | null;
}

export interface Marketplace {
  /** What the provider calls a merchant's shop. */
  store_name: string;
  /** Where the program is installed first. */
  listing_url: string;
  step1?: string;
}

/** Installed at the provider's own marketplace, which then shows a code to connect with. */
export const MARKETPLACE_INSTALL: Readonly<Record<string, Marketplace>> = {
  shopify: {
    store_name: 'Shopify store',
    listing_url: 'https://apps.shopify.com/corvanta-pro',
    step1: 'Install the app from its listing, signed in to the store that you want to connect.',
  },
};

/** The accounts in which money of a service waits for its payouts, offered where the mapping has none. */
export const CLEARING_ACCOUNT_NAMES: Readonly<Record<string, string>> = {
  shopify: 'Shopify Clearing',
  square: 'Square Clearing',
  stripe: 'Stripe Clearing',
  jobber: 'Jobber Payments Clearing',
};
