// What the other product calls its transactions, and what each is here. Names compare in lower case.

/** Entries that no list of documents has. */
export const QB_JOURNAL_TXN_TYPES: readonly string[] = [
  'general journal',
  'journal entry',
  'journal',
  'general journal entry',
];

/** What takes something off a receivable without being a payment. */
export const QB_AR_CREDIT_TXN_TYPES: readonly string[] = [...QB_JOURNAL_TXN_TYPES, 'credit memo', 'deposit'];

/** The same of a payable. */
export const QB_AP_CREDIT_TXN_TYPES: readonly string[] = [
  ...QB_JOURNAL_TXN_TYPES,
  'credit',
  'bill credit',
  'vendor credit',
];

/** Says how a document was paid by such a credit. */
export function qbCreditPaymentMethod(type: string): string {
  const name = type.toLowerCase();
  if (name === 'credit memo') return 'Credit Memo';
  if (name === 'deposit') return 'Deposit';
  return ['credit', 'bill credit', 'vendor credit'].includes(name) ? 'Vendor Credit' : 'Journal Entry';
}

/** Types of entries that stand for a document, as other products write them. */
export const documentTypes = {
  bills: ['Bill'],
  billPayments: [
    'Bill Payment',
    'Bill Pmt',
    'Bill Payment (Check)',
    'Bill Payment (Credit Card)',
    'Bill Pmt -Check',
    'Bill Pmt -CCard',
  ],
  invoices: ['Invoice'],
  invoicePayments: ['Payment', 'Customer Payment', 'Pmt', 'Receive Payment', 'Invoice Payment'],
} as const;

export type DocumentGroup = keyof typeof documentTypes;

export function groupOf(type: string | null): DocumentGroup | null {
  const groups = Object.entries(documentTypes) as [DocumentGroup, readonly string[]][];
  return groups.find(([, types]) => types.includes(type ?? ''))?.[0] ?? null;
}

export const isVendorCreditType = (type: string | null): boolean =>
  QB_AP_CREDIT_TXN_TYPES.includes((type ?? '').toLowerCase());

export const isCustomerCreditType = (type: string | null): boolean =>
  QB_AR_CREDIT_TXN_TYPES.includes((type ?? '').toLowerCase());

export const isJournalType = (type: string | null): boolean =>
  QB_JOURNAL_TXN_TYPES.includes((type ?? '').toLowerCase());
