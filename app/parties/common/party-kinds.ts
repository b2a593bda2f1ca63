// Customers and vendors are stored, listed and edited alike. This is where they differ.

export interface PartyKind {
  table: 'customers' | 'vendors';
  nameColumn: 'customer_name' | 'vendor_name';
  /** As journal entries, contacts and custom fields name it. */
  entityType: 'customer' | 'vendor';
  word: string;
  documents: string;
}

export const customerKind: PartyKind = {
  table: 'customers',
  nameColumn: 'customer_name',
  entityType: 'customer',
  word: 'Customer',
  documents: 'invoices',
};

export const vendorKind: PartyKind = {
  table: 'vendors',
  nameColumn: 'vendor_name',
  entityType: 'vendor',
  word: 'Vendor',
  documents: 'bills',
};
