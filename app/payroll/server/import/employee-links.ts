// Whose record a name in a register means. Only a name that one employee alone has links: a wrong link would put the pay on
// somebody else's paystub.
import type { Runner } from '../../../frame/server/database.ts';
import type { EmployeePay } from '../runs/run-entry.ts';

export async function linkEmployees(
  runner: Runner,
  companyId: number,
  employees: readonly EmployeePay[],
): Promise<EmployeePay[]> {
  const { rows } = await runner.query<{ id: number; name: string }>(
    "SELECT id, concat_ws(' ', first_name, last_name) AS name FROM employees WHERE company_id = $1",
    [companyId],
  );
  const byName = Map.groupBy(rows, ({ name }) => plainName(name));
  return employees.map((employee) => {
    const found = byName.get(plainName(employee.employeeName)) ?? [];
    return { ...employee, employeeId: found.length === 1 ? found[0]!.id : null };
  });
}

/** 'Berg, Anna' is 'anna berg'. */
function plainName(name: string): string {
  const [, last, first] = /^([^,]+),([^,]+)$/.exec(name) ?? [];
  return (first ? `${first} ${last}` : name).trim().replace(/\s+/g, ' ').toLowerCase();
}
