// Receipts and vendor invoices as files: what is kept of them, and what was read from them.

export type ReceiptType = 'receipt' | 'vendor_invoice';

export const receiptExtensions = ['.jpg', '.jpeg', '.png', '.gif', '.webp', '.heic', '.pdf'];

/** What a document says. Amounts are in whatever currency it is written. */
export interface ReceiptExtraction {
  vendor: string | null;
  amount: number | null;
  date: string | null;
  due_date: string | null;
  category: string | null;
  description: string | null;
  tax_amount: number | null;
  payment_method: string | null;
  invoice_number: string | null;
  line_items: ReceiptLine[];
  /** 0 to 1. */
  confidence: number;
}

export interface ReceiptLine {
  description: string;
  amount: number;
}

export interface VendorReceipt {
  id: number;
  original_filename: string | null;
  file_type: string | null;
  file_size: number | null;
  receipt_type: ReceiptType;
  /** 'pending' until somebody has reviewed it, then 'reviewed'. */
  status: string | null;
  extracted_vendor: string | null;
  extracted_amount: string | null;
  extracted_date: string | null;
  extraction_confidence: string | null;
  linked_transaction_id: number | null;
  linked_bill_id: number | null;
  created_at: string;
}

export interface Receipt extends VendorReceipt {
  extraction: ReceiptExtraction | null;
  assigned_vendor_id: number | null;
  assigned_account_id: number | null;
  vendor_name: string | null;
  account_name: string | null;
  updated_at: string;
}

/** One that can be attached to a bill. */
export type UnlinkedReceipt = Pick<
  Receipt,
  | 'id'
  | 'original_filename'
  | 'file_type'
  | 'file_size'
  | 'receipt_type'
  | 'extracted_vendor'
  | 'extracted_amount'
  | 'created_at'
>;

export interface UploadedReceipt {
  receipt_id: number;
  extracted: ReceiptExtraction;
}

export const nothingExtracted = (): ReceiptExtraction => ({
  vendor: null,
  amount: null,
  date: null,
  due_date: null,
  category: null,
  description: null,
  tax_amount: null,
  payment_method: null,
  invoice_number: null,
  line_items: [],
  confidence: 0,
});
