// Runs that were kept, and how right they were. There is one a day for each forecast and case.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { transaction } from '../../../frame/server/database.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import type { ForecastRun, MeasuredPeriod } from '../../common/forecast/forecast.ts';
import { readAccountFigures, wholeScope } from '../account-figures.ts';
import { holdForecast } from './forecasts.ts';

/** Answers how many periods were stored. A second one of the day takes the place of the first. */
export function saveSnapshot(
  companyId: number,
  forecastId: number,
  scenarioId: number | null,
  { periods }: ForecastRun,
): Promise<number> {
  // Deleting and inserting succeed or fail together, so a failed insert leaves the earlier
  // snapshot of the day in place.
  return transaction(async (client) => {
    // Of two at once, the second finds the first one's rows.
    await holdForecast(client, companyId, forecastId);
    // In the order of $1 to $4, which both statements share. The day is the one on which the
    // snapshot is saved, whatever day the run took as today.
    const key = [companyId, forecastId, scenarioId, todayLocal()];
    // The base case is stored with a null scenario. A plain = would never match it, and its rows
    // would pile up with each save.
    await client.query(
      `DELETE FROM cash_flow_snapshots
       WHERE company_id = $1 AND forecast_id = $2 AND scenario_id IS NOT DISTINCT FROM $3 AND made_on = $4`,
      key,
    );
    // One array per column. unnest puts them side by side by position, so the arrays below must
    // keep the order of the inserted columns.
    const column = (name: keyof (typeof periods)[0]) => periods.map((period) => period[name]);
    const { rowCount } = await client.query(
      `INSERT INTO cash_flow_snapshots (company_id, forecast_id, scenario_id, made_on, period_start, period_end,
         opening_balance, projected_inflow, projected_outflow, projected_closing)
       SELECT $1, $2, $3, $4, * FROM unnest($5::date[], $6::date[], $7::numeric[], $8::numeric[], $9::numeric[], $10::numeric[])`,
      [
        ...key,
        ...[column('period_start'), column('period_end'), column('opening_balance')],
        ...[column('projected_inflow'), column('projected_outflow'), column('projected_closing')],
      ],
    );
    return rowCount;
  });
}

/** Each period that is over beside the last snapshot from before it began. */
export function getAccuracy(
  companyId: number,
  forecastId: number,
  { scenarioId }: { scenarioId: number | null },
): Promise<{ periods: MeasuredPeriod[] }> {
  return reportSnapshot(async (client) => {
    // The newest of the snapshots made before the period began. For a week that starts on Monday,
    // with snapshots from Thursday, Sunday and that Monday, it takes Sunday's. Periods that no
    // earlier snapshot covers are absent.
    const { rows } = await client.query<{
      period_start: string;
      period_end: string;
      projected_closing: string;
      made_on: string;
    }>(
      `SELECT DISTINCT ON (period_start, period_end) period_start, period_end, projected_closing, made_on
       FROM cash_flow_snapshots
       WHERE company_id = $1 AND forecast_id = $2 AND scenario_id IS NOT DISTINCT FROM $3
         AND period_end < $4 AND made_on < period_start
       ORDER BY period_start, period_end, made_on DESC`,
      [companyId, forecastId, scenarioId, todayLocal()],
    );
    // The end days of all periods are asked for in one read, and each balance is then looked up by
    // its period's end.
    const balances = rows.map((row) => row.period_end);
    const figures = await readAccountFigures(client, wholeScope(companyId), { balances });
    const banks = figures.idsOfTypes(['Bank']);
    // Subtracted in whole cents, so no fractions creep in. A projected 1,200.00 against an actual
    // 1,100.00 gives 110000 − 120000, or −100.00: below 0 means less cash than promised.
    const periods = rows.map(({ projected_closing, ...row }) => {
      const [projected, actual] = [toCents(projected_closing)!, figures.balance(banks, row.period_end)];
      return {
        ...row,
        projected_closing: centsToNumber(projected),
        actual_closing: centsToNumber(actual),
        difference: centsToNumber(actual - projected),
      };
    });
    return { periods };
  });
}
