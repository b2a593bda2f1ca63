// Who may know what colleagues earn. The journal holds it, too: see `journal-view.ts` of the server.

/** Owns the entries of payroll runs. */
export const payrollOwner = 'payroll run';

/** The roles, beside administrators, that see pay and run the payroll. */
export const payrollRoles: readonly string[] = ['manager', 'accountant'];

export function seesPay(role: string): boolean {
  return role === 'admin' || payrollRoles.includes(role);
}
