// The plan that somebody has accepted stays in this browser. It names its company: the accounts that it suggests belong into no
// other books.
import { state } from '../../../frame/browser/state.ts';
import { readStored } from '../../../frame/browser/storage.ts';
import type { Plan } from '../../common/plan.ts';

const storageKey = 'corvanta_accepted_plan';

export interface AcceptedPlan {
  plan: Plan;
  acceptedAt: string;
  companyId?: number | null;
  companyName?: string;
}

export function keepPlan(plan: Plan): void {
  const accepted: AcceptedPlan = {
    plan,
    acceptedAt: new Date().toISOString(),
    companyId: state.companyId,
    companyName: state.company?.name,
  };
  try {
    localStorage.setItem(storageKey, JSON.stringify(accepted));
  } catch (error) {
    console.error('The plan could not be kept:', error);
  }
}

/** Null where none was accepted. Throws for what can't be read. */
export function acceptedPlan(): AcceptedPlan | null {
  const stored = readStored(storageKey);
  if (!stored) return null;
  const accepted = JSON.parse(stored) as AcceptedPlan;
  if (!accepted?.plan) throw new Error('This is no accepted plan');
  return accepted;
}

/** For the open company. */
export function hasAcceptedPlan(): boolean {
  try {
    const accepted = acceptedPlan();
    return accepted !== null && !isForOtherBooks(accepted);
  } catch {
    return false;
  }
}

export const isForOtherBooks = ({ companyId }: AcceptedPlan): boolean =>
  companyId != null && companyId !== state.companyId;
