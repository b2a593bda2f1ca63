// Checks against what is usual: accounts that are hardly ever used, and amounts far above what a vendor is usually paid.
import { addDays, addMonths } from '../../../../frame/common/dates.ts';
import { type RiskFlag, thresholds } from '../../../common/risk/risk.ts';
import {
  type Check,
  type CheckContext,
  controlFloor,
  isLookedAtSql,
  mainAccountSql,
  typeLabel,
  written,
} from './check.ts';

/** The months before the window. */
const historyOf = ({ window }: CheckContext) => ({
  from: addMonths(window.from, -thresholds.historyMonths),
  to: addDays(window.from, -1),
});

/**
 * One row for an entry and a rare account it moved. `uses` counts entries before the window, not
 * lines and not those inside it.
 */
interface RareUse {
  id: number;
  transaction_type: string | null;
  transaction_date: string;
  account_id: number;
  account: string;
  amount: string;
  uses: number;
}

/** Accounts with more lines are in use: nobody counts those of receivables. */
const mostLinesOfRare = 100;

/** Null where the history is too thin to tell. Payroll isn't told of: not everybody here may know what colleagues earn. */
export async function rareAccounts(context: CheckContext): Promise<RiskFlag[] | null> {
  const { client, companyId, window, materiality } = context;
  const history = historyOf(context);
  // Selects no columns, as just the number of rows matters, and the limit stops the reading once
  // there are enough.
  const { rows: known } = await client.query(
    'SELECT FROM transactions WHERE company_id = $1 AND transaction_date BETWEEN $2 AND $3 LIMIT $4',
    [companyId, history.from, history.to, thresholds.rareMinHistory],
  );
  // Null says that no judgement was possible; an empty array says that nothing was found. Callers
  // have to keep the two apart.
  if (known.length < thresholds.rareMinHistory) return null;
  // First finds the accounts with few entries in the history, then what moved on them in the
  // window. The count is an aggregate, so an account without any history gives 0 and stays in.
  // Lines of one entry on the account are netted: a debit of 900 and a credit of 900 make 0 and
  // are not flagged. Since uses inside the window don't count, three entries on a new account can
  // give three flags.
  const { rows } = await client.query<RareUse>(
    `WITH rare AS MATERIALIZED (
       SELECT account.id, concat_ws(' · ', account_number, account_name) AS account, uses
       FROM accounts account
       CROSS JOIN LATERAL (
         SELECT count(DISTINCT entry.id)::integer AS uses
         FROM (
           SELECT transaction_id FROM transaction_entries
           WHERE account_id = account.id AND transaction_date BETWEEN $2 AND $3 LIMIT ${mostLinesOfRare}
         ) line JOIN transactions entry ON entry.id = transaction_id
         WHERE ${isLookedAtSql}
       ) earlier
       WHERE company_id = $1 AND uses <= ${thresholds.rareMaxPriorUses}
     )
     SELECT entry.id, transaction_type, entry.transaction_date, rare.id AS account_id, account, amount, uses
     FROM rare
     CROSS JOIN LATERAL (
       SELECT transaction_id, abs(sum(debit - credit)) AS amount FROM transaction_entries
       WHERE account_id = rare.id AND transaction_date BETWEEN $4 AND $5 GROUP BY transaction_id
     ) line
     JOIN transactions entry ON entry.id = transaction_id
     WHERE amount >= $6 AND ${isLookedAtSql} AND public_amount IS NULL
     ORDER BY amount DESC, entry.id, rare.id`,
    [companyId, history.from, history.to, window.from, window.to, controlFloor(materiality)],
  );
  return rows.map((use): RiskFlag => {
    const { id, transaction_type, transaction_date: date, account_id, account, amount, uses } = use;
    // The words end at 'twice', so `thresholds.rareMaxPriorUses` can't go above 2 without more of
    // them here.
    const before = uses === 0 ? 'was not used' : `was used ${uses === 1 ? 'once' : 'twice'}`;
    // The query starts at the control floor, hence the low severity: at a materiality of 5,000 a
    // movement of 1,200 is low and one of 5,000 medium. The account is in the key because one
    // entry can move several rare accounts.
    return {
      key: `rare:${id}:${account_id}`,
      check: 'rare_account',
      severity: Number(amount) >= materiality ? 'medium' : 'low',
      title: `${account} is hardly ever used`,
      explanation: `A ${typeLabel(transaction_type).toLowerCase()} on ${date} moved ${written(amount)} on ${account}, which ${before} in the ${thresholds.historyMonths} months before. Check that the right account was chosen.`,
      ...{ amount: Number(amount), date, transaction_id: id, transaction_type, account_id },
    };
  });
}

/**
 * `usual` is the vendor's mean in the history, rounded for the sentence; `score` is how many
 * deviations the amount lies above the unrounded mean.
 */
interface Outlier {
  id: number;
  transaction_type: string | null;
  transaction_date: string;
  amount: string;
  account_id: number;
  vendor_id: number;
  vendor_name: string | null;
  usual: string;
  score: number;
}

/** Payments repeat their bill, and the others are money that comes back. */
const notCharged = "('Bill Payment', 'Vendor Credit', 'Vendor Refund', 'Deposit')";

/** Of a vendor whose bills are always the same, a tenth more is no outlier yet: 3 % of the mean is the least deviation. */
export const vendorOutliers: Check = async (context) => {
  const { client, companyId, window, materiality } = context;
  const history = historyOf(context);
  // `bought` spans history and window, but `habit` stops at the end of the history, so a huge
  // charge can't raise the average it is measured by. Vendors with too few charges there drop out
  // in the join. With a mean of 1,000 and no deviation, the divisor is 30, and a charge of 1,100
  // scores 3.33; the last 0.01 prevents a division by zero. `bought` must keep the alias `entry`,
  // which the shared SQL for the main account refers to.
  const { rows } = await client.query<Outlier>(
    `WITH bought AS (
       SELECT entry.id, transaction_type, transaction_date, total_amount,
         COALESCE((SELECT vendor_id FROM bills WHERE bills.transaction_id = entry.id LIMIT 1), entity_id) AS vendor_id
       FROM transactions entry
       WHERE company_id = $1 AND transaction_date BETWEEN $2 AND $5 AND entity_type = 'vendor'
         AND COALESCE(transaction_type, '') NOT IN ${notCharged} AND ${isLookedAtSql}
     )
     SELECT entry.id, transaction_type, transaction_date, total_amount AS amount, ${mainAccountSql} AS account_id, vendor_id,
       COALESCE(NULLIF(vendor_name, ''), company_name) AS vendor_name, round(mean, 2) AS usual,
       ((total_amount - mean) / GREATEST(deviation, mean * 0.03, 0.01))::float8 AS score
     FROM bought entry
     JOIN (
       SELECT vendor_id, avg(total_amount) AS mean, stddev_samp(total_amount) AS deviation FROM bought
       WHERE transaction_date <= $3 GROUP BY vendor_id HAVING count(*) >= ${thresholds.vendorMinSample}
     ) habit USING (vendor_id)
     JOIN vendors vendor ON vendor.id = vendor_id
     WHERE transaction_date >= $4 AND total_amount >= $6
       AND total_amount - mean >= ${thresholds.zScore} * GREATEST(deviation, mean * 0.03, 0.01)
     ORDER BY total_amount DESC, entry.id`,
    [companyId, history.from, history.to, window.from, window.to, materiality],
  );
  return rows.map((outlier): RiskFlag => {
    const { id, transaction_type, transaction_date: date, amount, account_id, vendor_id, usual, score } = outlier;
    const name = outlier.vendor_name ?? 'a vendor';
    // An entry has one vendor here, so its id is enough for the key. Whatever reaches this point
    // has passed `thresholds.zScore`; the higher threshold just raises the severity.
    return {
      key: `outlier:${id}`,
      check: 'vendor_outlier',
      severity: score >= thresholds.zScoreHigh ? 'high' : 'medium',
      title: `Unusually large ${typeLabel(transaction_type).toLowerCase()} from ${name}`,
      explanation: `${written(amount)} on ${date} is far above what ${name} usually charges: ${written(usual)} on average over ${thresholds.historyMonths} months. Confirm the amount and what it was for.`,
      ...{ amount: Number(amount), date, transaction_id: id, transaction_type, account_id },
      vendor: { id: vendor_id, name: outlier.vendor_name },
    };
  });
};
