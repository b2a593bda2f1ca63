// Payment requests as the server answers them.

export const requestStatuses = [
  'pending',
  'awaiting_approval',
  'approved',
  'rejected',
  'needs_info',
  'paid',
  'cancelled',
] as const;
/**
 * Derived from the list above, so a new status has to be added only there.
 */
export type RequestStatus = (typeof requestStatuses)[number];

/**
 * The form offers them in this order and preselects "normal" by its spelling; renaming that one
 * here means changing the form too.
 */
export const priorities = ['low', 'normal', 'high', 'urgent'] as const;

/**
 * These words are both what the form shows and the values it sends.
 */
export const paymentMethods = ['Zelle', 'Check', 'ACH', 'Cash', 'Other'] as const;

export type PayToType = 'submitter' | 'vendor';

/**
 * status, priority and pay_to_type are plain strings here, so the compiler doesn't check them
 * against the lists and types above.
 */
export interface PaymentRequest {
  id: number;
  company_id: number;
  request_number: string;
  title: string;
  description: string | null;
  /**
   * Decimal text, not a number. The browser turns it into whole cents with toCents before it fills
   * a field.
   */
  amount: string;
  category: string | null;
  priority: string;
  status: string;
  vendor_id: number | null;
  account_id: number | null;
  due_date: string | null;
  pay_to_type: string;
  pay_to_name: string | null;
  pay_to_zelle_email: string | null;
  pay_to_zelle_phone: string | null;
  /**
   * Apart from vendor_id, which is the vendor chosen in the form. The form sends this one only for
   * a new request, and only while the payee's name is still that vendor's.
   */
  pay_to_vendor_id: number | null;
  preferred_payment_method: string | null;
  /**
   * Null as well as an empty list can mean nobody further, so readers of this field have to cover
   * both.
   */
  additional_notify_emails: string[] | null;
  notify_payee_on_paid: boolean | null;
  submitted_by_name: string | null;
  submitted_by_email: string | null;
  submitted_by_portal_user_id: number | null;
  portal_profile_id: number | null;
  approval_chain_id: number | null;
  /** Rises with each change of amount, payee or Zelle contact. Whoever approves sends back the one that they have seen. */
  terms_version: number;
  /** The entry that stands for the payment in the books; empty again when that is voided or deleted. */
  transaction_id: number | null;
  created_at: string;
  /**
   * An edit sends back the value it started from, so it has to be passed on unaltered.
   */
  updated_at: string;
}

export interface ListedRequest extends PaymentRequest {
  vendor_name: string | null;
  account_name: string | null;
  message_count: number;
  attachment_count: number;
}

export interface RequestPage {
  requests: ListedRequest[];
  total: number;
  limit: number;
  offset: number;
}

export interface RequestMessage {
  id: number;
  request_id: number;
  sender_user_id: number | null;
  sender_name: string | null;
  message: string;
  is_internal: boolean;
  created_at: string;
}

/**
 * Describes the file without its content, which is downloaded separately by id.
 */
export interface RequestFile {
  id: number;
  request_id: number;
  file_name: string;
  file_type: string;
  file_size: number;
  uploaded_by_name: string | null;
  created_at: string;
}

export interface RequestApproval {
  id: number;
  request_id: number;
  approver_user_id: number | null;
  approver_name: string | null;
  step_order: number;
  is_required: boolean;
  status: string;
  notes: string | null;
  decided_at: string | null;
  created_at: string;
}

export interface RequestActivity {
  id: number;
  request_id: number;
  action: string;
  performed_by_user_id: number | null;
  performed_by_name: string | null;
  details: string | null;
  created_at: string;
}

export interface RequestDetail {
  /**
   * The names of vendor and account come along, but not the counts of a listed request; the lists
   * below hold the messages and files themselves.
   */
  request: PaymentRequest & Pick<ListedRequest, 'vendor_name' | 'account_name'>;
  messages: RequestMessage[];
  attachments: RequestFile[];
  approvals: RequestApproval[];
  activity: RequestActivity[];
  /** Who has yet to approve the present amount, payee and Zelle contact before money can be sent. */
  missing_approvals: string[];
  /** The latest one. */
  transfer: { id: number; status: string; amount: string; source_account_id: number } | null;
}

export interface RequestStats {
  pending_count: number;
  awaiting_approval_count: number;
  approved_count: number;
  rejected_count: number;
  paid_count: number;
  needs_info_count: number;
  total_count: number;
  /**
   * The three sums are numbers, unlike the amount of a single request, which is text.
   */
  pending_amount: number;
  approved_amount: number;
  paid_amount: number;
}

export interface DeskSettings {
  company_id: number;
  /**
   * When false, no account is offered for sending, and the linked accounts aren't even fetched.
   */
  zelle_send_enabled: boolean;
  /**
   * Compared with the institution name of a linked account letter by letter, so both have to be
   * spelled alike, case included.
   */
  zelle_unsupported_institutions: string[];
  default_notify_payee_on_paid: boolean;
}

export interface QuickLink {
  id: number;
  company_id: number;
  label: string;
  url: string;
  icon: string;
  color: string;
  display_order: number;
  is_active: boolean;
}
