// Who may decide on journal entries that wait for a reviewer.

export interface ApprovalRules {
  require_je_approval: boolean;
  /** The lowest role that may decide. */
  je_approval_min_role: string;
}

/** From the highest to the lowest. */
export const rankedRoles: readonly string[] = ['admin', 'manager', 'accountant', 'bookkeeper', 'viewer'];

/** Roles that have no rank never may. */
export function mayDecide(role: string | null, { je_approval_min_role: leastRole }: ApprovalRules): boolean {
  if (role === 'admin') return true;
  const rank = rankedRoles.indexOf(role ?? '');
  return rank >= 0 && rank <= rankedRoles.indexOf(leastRole);
}
