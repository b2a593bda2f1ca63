// Wages, and the taxes that are withheld from them until the middle of the next month.
import type { Cast } from './people-and-things.ts';
import { cents, dayOf, type Teller } from './teller.ts';

/**
 * Parts of the gross wage; the keys go into the paycheck's lines as they stand.
 */
const withheld = { federal: 0.11, social_security: 0.062, medicare: 0.0145 };
const ofEmployer = { social_security_company: 0.062, medicare_company: 0.0145 };
const ofState = 0.03;
/** These states take nothing from wages. */
const taxFreeStates = ['FL', 'TX', 'WA'];

export async function payStaff(teller: Teller, { employees }: Cast, month: string): Promise<void> {
  const pay_date = dayOf(month, 28);
  if (pay_date > teller.today) return;
  const isTaxFree = taxFreeStates.includes(teller.template.town.state);
  // In a state with a wage tax, a gross of 4000 gives 440, 248, 58 and 120 withheld.
  const withholdings = Object.entries(isTaxFree ? withheld : { ...withheld, state: ofState });
  for (const [index, employee_id] of employees.entries()) {
    // The rate is for a year, so 48,000 gives 4000 a month. The ids in the cast must be in the
    // order of the template's employees.
    const gross = cents(teller.template.employees[index]!.pay_rate / 12);
    // Turns a pair of key and rate into a line of the given kind, each rounded to cents by itself.
    const part = (kind: string) => (line: [string, number]) => ({
      ...{ kind, key: line[0], label: '', account_id: null },
      amount: cents(gross * line[1]),
    });
    await teller.post('payroll/paycheck', {
      ...{ employee_id, pay_date, gross, bank_account_id: teller.account('1000') },
      wage_account_id: teller.account('6000'),
      lines: [...withholdings.map(part('withholding')), ...Object.entries(ofEmployer).map(part('employer'))],
    });
  }
}

/** Those of the month before. */
export async function payWithheldTaxes(teller: Teller, month: string): Promise<void> {
  const payment_date = dayOf(month, 15);
  if (payment_date > teller.today) return;
  // The request names no month and answers with present balances, so this has to run before
  // payStaff enters the same month's wages.
  const { liabilities }: { liabilities: { id: number; balance: string }[] } = await teller.get('payroll/liabilities');
  const lines = liabilities
    .filter(({ balance }) => Number(balance) > 0)
    .map(({ id, balance }) => ({ account_id: id, amount: Number(balance) }));
  // In the first month no wages came before, so there may be nothing to pay.
  if (lines.length === 0) return;
  await teller.post('payroll/liabilities/pay', {
    ...{ payment_date, pay_from_account_id: teller.account('1000'), payee: 'Tax offices', lines },
  });
}
