// What a lender is sent: how the covenants stand, the certificate of compliance, and what is owed to whom.
import { database } from '../../../frame/server/database.ts';
import { fmtDate, type TableRow, type Tone } from '../../../reports/common/board-packs/table-model.ts';
import { readReportCompany } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { actualText, componentRows, covenantFigure, statusWords } from '../../common/covenants/component-rows.ts';
import type { CovenantOverview, CovenantStatus } from '../../common/covenants/covenants.ts';
import { getStatus } from '../covenants/covenant-status.ts';
import { prepare } from '../covenants/measuring.ts';
import { type BuildReport, figureFor } from './board-report.ts';

/**
 * Builds three tables about borrowing: the standing of each covenant, a certificate with the
 * calculation behind each figure, and a list of debts. The first two read the same overview
 * through `readStatus` and group it with `rowsByLender`, so covenants come in the same order in
 * both. The debt table takes another path: it gets ledger balances and loans from `prepare` and
 * matches them by liability account. Each builder returns a model, figures and warnings, and an
 * empty list puts a sentence in `empty`. Of the tones here, a status that isn't listed has none.
 */
const tones: Partial<Record<string, Tone>> = {
  good: 'good',
  warning: 'warn',
  breach: 'bad',
  needs_mapping: 'warn',
};

/**
 * Both covenant reports read with the same options, so for one company and day they rest on the
 * same set of covenants.
 */
const readStatus = (companyId: number, asOf: string): Promise<CovenantOverview> =>
  getStatus(companyId, asOf, { activeOnly: true, trend: false });

/**
 * The two usual operators are printed as signs; any other is printed as it is stored.
 */
const requirementText = ({ operator, threshold, unit }: CovenantStatus) =>
  `${{ '>=': '≥', '<=': '≤' }[operator as string] ?? operator} ${covenantFigure(threshold, unit)}`;
const actualOf = (covenant: CovenantStatus) => actualText(covenant, covenantFigure, 'Not entered');

/**
 * Writes the sign by hand in front of the absolute size, so that the minus is the typographic one
 * whatever `covenantFigure` does with negatives. A headroom of exactly 0 gets a plus.
 */
function headroomText({ headroom, headroom_pct: percent, unit }: CovenantStatus): string {
  // No headroom is not the same as a headroom of 0, so it is shown as a dash.
  if (headroom === null) return '—';
  const size = covenantFigure(Math.abs(headroom), unit);
  // The percentage has one decimal and shows a sign only when negative: 12.34 becomes "(12.3%)"
  // and −20 becomes "(−20.0%)". Without a percentage the brackets are left out.
  const part = percent === null ? '' : ` (${percent < 0 ? '−' : ''}${Math.abs(percent).toFixed(1)}%)`;
  return `${headroom < 0 ? '−' : '+'}${size}${part}`;
}

/** By lender and name, each lender below a heading. */
function rowsByLender(
  covenants: readonly CovenantStatus[],
  rowsOf: (covenant: CovenantStatus) => TableRow[],
): TableRow[] {
  // Covenants of one lender must lie next to each other, because the heading below is decided by
  // looking at the neighbour before. `toSorted` gives a new list and leaves the caller's order
  // alone.
  const sorted = covenants.toSorted(
    (one, other) => one.lender.localeCompare(other.lender) || one.name.localeCompare(other.name),
  );
  return sorted.flatMap((covenant, index) => {
    // Before the first covenant there is no neighbour, so it gets a heading in any case. For the
    // lenders A, A, B, headings come before the first and the third.
    const isFirst = covenant.lender !== sorted[index - 1]?.lender;
    return [...(isFirst ? [{ kind: 'heading', label: covenant.lender } as const] : []), ...rowsOf(covenant)];
  });
}

const noCovenants = 'No active loan covenants are set up. Add them on the Covenants tab of the CFO / Boardroom Center.';
/**
 * Starts in lower case because it follows the label of the report and a colon.
 */
const needsAccounts = 'some covenants need their accounts chosen before they can be measured.';

export const buildStatusReport: BuildReport = async (env) => {
  const { asOf, reportLabel } = env;
  const { covenants, counts } = await readStatus(env.companyId, asOf);
  const date = fmtDate(asOf);
  // A covenant near its limit still passes: 3 good and 1 near limit out of 5 read "4 of 5
  // passing". One that has yet to be mapped counts among the 5 but not among the 4.
  const passing = `${counts.good + counts.warning} of ${covenants.length} passing`;
  // A count of 0 yields `false`, which the filter removes, so only the parts with something to
  // tell reach the subtitle.
  const summary = [
    passing,
    counts.breach > 0 && `${counts.breach} in breach`,
    counts.warning > 0 && `${counts.warning} near limit`,
  ].filter(Boolean);
  const figure = figureFor(env);
  // Notes are repeated below the table only for covenants that are not in good standing.
  const noted = covenants.filter(({ note, status }) => note && status !== 'good');
  // For the tone, a missing headroom counts as 0, so only one that is really negative turns red.
  // The notes on method are left out when there are no covenants.
  return {
    model: {
      title: reportLabel,
      subtitle: [`As of ${date}`, ...(covenants.length > 0 ? summary : [])].join(' · '),
      labelHeader: 'Lender and covenant',
      unit: 'text',
      columns: [{ label: 'Required' }, { label: 'Actual' }, { label: 'Headroom' }, { label: 'Status', badge: true }],
      rows: rowsByLender(covenants, (covenant) => [
        {
          ...{ kind: 'line', label: covenant.name, indent: 1 },
          values: [requirementText(covenant), actualOf(covenant), headroomText(covenant), statusWords[covenant.status]],
          tones: [null, null, (covenant.headroom ?? 0) < 0 ? 'bad' : null, tones[covenant.status] ?? null],
        },
      ]),
      notes:
        covenants.length === 0
          ? []
          : [
              `Measured from the general ledger on the accrual basis as of ${date}. Coverage and leverage ratios use the trailing twelve months; EBITDA is net income plus interest, income taxes, depreciation and amortization.`,
              'A covenant shows "near limit" when it passes with less headroom than its warning margin.',
              ...noted.map(({ name, note }) => `${name}: ${note}`),
            ],
      empty: covenants.length === 0 ? noCovenants : null,
    },
    figures: [
      ...covenants.flatMap(({ id, lender, name, value, unit }) => {
        // Currency and percent pass through; every other unit is handed on as a ratio.
        const figureUnit = unit === 'currency' || unit === 'percent' ? unit : 'ratio';
        // A covenant without a value gives no figure at all, since a 0 would read as a measured
        // result.
        return value === null ? [] : [figure(id, `${lender} — ${name}`, value, figureUnit)];
      }),
      figure('breaches', 'Covenants in breach', counts.breach, 'count'),
      figure('warnings', 'Covenants near their limit', counts.warning, 'count'),
    ],
    warnings: covenants.some(({ status }) => status === 'needs_mapping') ? [`${reportLabel}: ${needsAccounts}`] : [],
  };
};

/** With the calculation of each figure, as lenders ask for it, and a place to sign. */
export const buildComplianceCertificate: BuildReport = async (env) => {
  const { asOf, reportLabel, companyId } = env;
  const { covenants, counts } = await readStatus(companyId, asOf);
  // The name is needed only for the sentence that the signer certifies.
  const { name } = await readReportCompany(database, companyId);
  const figure = figureFor(env);
  // `passed` has three states. Null means that nothing could be decided, which is neither a yes
  // nor a breach: it is answered with "Not measured", toned as a warning and counted in the
  // warning of the report.
  const open = covenants.filter(({ passed }) => passed === null);
  const answer = ({ passed }: CovenantStatus) => (passed === null ? 'Not measured' : passed ? 'Yes' : 'No');
  // Below each covenant come the amounts it was worked out from, one step further in. The sentence
  // to certify and the line for the signature appear only when there are covenants to sign for.
  return {
    model: {
      title: reportLabel,
      subtitle: `As of ${fmtDate(asOf)}`,
      labelHeader: 'Covenant and calculation',
      unit: 'text',
      columns: [{ label: 'Required' }, { label: 'Actual' }, { label: 'In compliance', badge: true }],
      rows: rowsByLender(covenants, (covenant) => [
        {
          ...{ kind: 'line', label: covenant.name, indent: 1 },
          values: [requirementText(covenant), actualOf(covenant), answer(covenant)],
          tones: [null, null, covenant.passed === null ? 'warn' : covenant.passed ? 'good' : 'bad'],
        },
        ...(componentRows[covenant.metric] ?? []).flatMap(({ key, label }): TableRow[] => {
          // A component that wasn't worked out is skipped, while one of 0 is a number and gets its
          // row.
          const amount = covenant.components[key];
          if (typeof amount !== 'number') return [];
          // Components are amounts of money even when the covenant itself is a ratio, so they
          // don't take the unit of the covenant.
          return [{ kind: 'line', label, indent: 2, values: [null, covenantFigure(amount, 'currency'), null] }];
        }),
      ]),
      notes:
        covenants.length === 0
          ? []
          : [
              `The undersigned certifies for ${name} that the figures above were taken from its books as of ${fmtDate(asOf)}, and that, except as shown, no default has occurred and continues.`,
              'Name and title: ______________________   Signature: ______________________   Date: ______________',
            ],
      empty: covenants.length === 0 ? noCovenants : null,
    },
    figures: [figure('breaches', 'Covenants in breach', counts.breach, 'count')],
    warnings: open.length > 0 ? [`${reportLabel}: ${open.length} of ${covenants.length} covenants have no value.`] : [],
  };
};

/** Every account of borrowed money, with what the loan on file says of it. */
export const buildDebtSchedule: BuildReport = async (env) => {
  const { companyId, asOf, reportLabel } = env;
  // The balances, the loans and the list of debt accounts come from one call with one client.
  const { figures, loans, detected } = await reportSnapshot((client) =>
    prepare(client, companyId, [], asOf, { trend: false }),
  );
  const debts = detected.debt.flatMap(({ account }) => {
    // The ledger figure is in cents and negative for money owed, so it is turned round and
    // divided: −1,250,000 becomes a debt of 12,500.
    const balance = (0 - figures.balance([account.id], asOf)) / 100;
    // All loans on the account are kept, not just the first, because several can share one
    // liability account.
    const onFile = loans.filter((loan) => loan.liability_account_id === account.id);
    // An account that stands at 0 is left out, even if a loan is still on file for it. A negative
    // balance stays and lowers the total.
    return balance === 0 ? [] : [{ account, balance, onFile }];
  });
  // Adding decimals leaves tiny remainders, so the sum is rounded to cents: 0.1 + 0.2 gives
  // 0.30000000000000004 and ends as 0.3.
  const total = Math.round(debts.reduce((sum, { balance }) => sum + balance, 0) * 100) / 100;
  return {
    model: {
      title: reportLabel,
      subtitle: `As of ${fmtDate(asOf)}`,
      labelHeader: 'Debt',
      columns: [
        { label: 'Lender', unit: 'text' },
        { label: 'Interest', unit: 'percent' },
        { label: 'Monthly payment' },
        { label: 'Balance' },
      ],
      rows: [
        ...debts.map(({ account, balance, onFile }): TableRow => {
          // Two loans on one account have one balance, and no rate in common.
          const loan = onFile.length === 1 ? onFile[0] : undefined;
          // A lender with two loans on the account is named once, and loans without a name add
          // nothing.
          const lenders = [...new Set(onFile.map(({ lender_name }) => lender_name).filter(Boolean))].join(', ');
          // Payments can be added up across loans, unlike rates. A missing payment counts as 0.
          const payments = onFile.reduce((sum, { monthly_payment }) => sum + Number(monthly_payment ?? 0), 0);
          // The rate shows only when exactly one loan is on file. A payment sum of 0 is shown as a
          // blank, as is the case with no loan at all.
          return {
            ...{ kind: 'line', label: account.accountName },
            values: [lenders, loan ? Number(loan.annual_interest_rate) : null, payments || null, balance],
          };
        }),
        { kind: 'total', label: 'Total funded debt', values: [null, null, null, total] },
      ],
      notes: ['Balances are those of the general ledger. Rates and payments come from the loans on file.'],
      empty: debts.length === 0 ? `Nothing was borrowed as of ${fmtDate(asOf)}.` : null,
    },
    figures: [figureFor(env)('total', 'Total funded debt', total)],
    warnings: [],
  };
};
