// Who may call: the shapes that the token check hands to handlers, whatever kind of caller it met.

export interface Caller {
  /** Positive for a stored user; -1 for a remote accountant, who has no row here. */
  id: number;
  /** The same id under the name that older handlers read. */
  userId: number;
  username: string;
  /** What the audit log calls somebody who isn't the user with that id. */
  label?: string;
  isPrimaryAdmin: boolean;
  isRemoteAccountant?: boolean;
  grantKind?: 'accountant' | 'white-glove';
  accessLevel?: string;
  /** A white-glove grant works with the company owner's id. */
  actingForOwner?: boolean;
  /** The digest of the accountant installation's credential, as connections keep it. */
  remoteCredential?: string;
}

/** A caller without a session here: an API key or a remote accountant. Both are bound to one company. */
export interface OutsideCaller {
  user: Caller;
  companyId: number;
  isApiKeyRequest: boolean;
}

/** What every request knows of its company. Handlers that need more of the record read it themselves. */
export interface CallCompany {
  id: number;
  name: string;
  created_by: number | null;
  is_demo: boolean;
  /** The caller's role there; null for a membership without one, and for remote accountants. */
  role_id: number | null;
  role_name: string | null;
}

export interface CompanyRow extends CallCompany {
  is_active: boolean;
  fiscal_year_end: string | null;
  lock_date: string | null;
  [column: string]: unknown;
}
