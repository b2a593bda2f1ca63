export interface ApprovalStep {
  id: number;
  chain_id: number;
  step_order: number;
  approver_user_id: number;
  approver_name: string;
  approver_label: string | null;
  is_required: boolean;
}

/** Who approves requests whose amount lies between the bounds, both included. */
export interface ApprovalChain {
  id: number;
  company_id: number;
  name: string;
  description: string | null;
  is_default: boolean;
  min_amount: string;
  max_amount: string | null;
  updated_at: string;
  /** With those whose approver no longer exists. */
  step_count: number;
  steps: ApprovalStep[];
}
