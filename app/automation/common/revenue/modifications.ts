// Changes of signed revenue contracts, and estimates of what may still change their price.
import type { ObligationMethod } from './contracts.ts';

export const modificationTypes = {
  add_obligation: 'Add obligation',
  reduce_obligation: 'Reduce obligation scope',
  extend_term: 'Extend term',
  price_change: 'Price change',
  cancel: 'Cancellation',
} as const;
export type ModificationType = keyof typeof modificationTypes;

export const treatments = ['separate_contract', 'cumulative_catchup', 'prospective'] as const;
export type Treatment = (typeof treatments)[number];

export interface Recommendation {
  treatment: Treatment;
  reasoning: string;
}

export interface ContractSnapshot {
  contract_name: string;
  status: string;
  contract_value: string;
  transaction_price: string;
  recognized_amount: string;
  start_date: string;
  end_date: string | null;
  obligations: {
    id: number;
    name: string;
    recognition_method: ObligationMethod;
    allocated_amount: string;
    recognized_amount: string;
    start_date: string | null;
    end_date: string | null;
    status: string;
    /** When its latest revenue fell due; null without any. */
    recognized_until: string | null;
  }[];
}

export interface Modification {
  id: number;
  company_id: number;
  contract_id: number;
  modification_date: string;
  modification_type: ModificationType;
  treatment: Treatment;
  recommended_treatment: Treatment;
  before_snapshot: ContractSnapshot;
  after_snapshot: {
    proposed_params: Record<string, unknown>;
    recommended_treatment: Treatment;
    recommendation_reasoning: string;
    /** There as soon as the modification is applied; it can't be changed or deleted then. */
    applied_at?: string;
    changed?: string[];
    /** For reports on the days before: the price, and when each part of it was or would have become revenue. */
    terms_before?: { price: string; schedule: { date: string; amount: string }[] };
  };
  description: string | null;
  is_approved: boolean;
  approved_by: number | null;
  approved_at: string | null;
  created_by: number | null;
  created_at: string;
}

export interface ListedModification extends Modification {
  created_by_name: string | null;
  approved_by_name: string | null;
}

export const considerationTypes = ['refund_estimate', 'rebate', 'performance_bonus', 'volume_discount'] as const;
export const estimationMethods = ['expected_value', 'most_likely'] as const;

export interface VariableConsideration {
  id: number;
  contract_id: number;
  obligation_id: number | null;
  consideration_type: (typeof considerationTypes)[number];
  estimation_method: (typeof estimationMethods)[number] | null;
  estimated_amount: string;
  /** Percent of the estimate that is withheld. */
  constraint_pct: string;
  /** What counts of the estimate. */
  constraint_amount: string;
  notes: string | null;
  created_at: string;
  updated_at: string;
}
