// Lists of customers, vendors and sales reps that come from a spreadsheet: what the routes answer, and how the page calls them.

export interface ImportedContact {
  name: string;
  email?: string | null;
  phone?: string | null;
  [field: string]: unknown;
}

/** Someone of the file who is on file already. */
export interface KnownContact extends ImportedContact {
  existing_id: number;
  existing_email?: string | null;
  /** Of sales reps whose initials differ from those in the file. */
  existing_initials?: string | null;
}

export interface PreviewedContacts {
  success: true;
  total_in_file: number;
  to_create_count: number;
  already_exists_count: number;
  to_create: ImportedContact[];
  already_exists: KnownContact[];
  /** Of sales reps. */
  conflict_count?: number;
  conflicts?: KnownContact[];
}

export interface CommittedContacts {
  success: true;
  created: number;
  skipped: number;
  /** Of sales reps. */
  vendors_created?: number;
  errors: { name?: string; rep?: string; error: string }[];
}
