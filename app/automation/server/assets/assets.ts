// The register of a company's fixed assets.
import { readAmount, readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { readSnapshot, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import {
  type AssetRegister,
  type DepreciationPeriod,
  depreciationMethods,
  type FixedAsset,
  isDepreciationMethod,
  type ListedAsset,
  monthOf,
} from '../../common/depreciation.ts';
import { missingAsset, planAnew, readPeriods } from './depreciation.ts';

const longestLife = 100;

/**
 * Assets, sums and the company's name come from one snapshot. Amounts leave the database as
 * decimals, and only the summary turns them into numbers.
 */
export function readRegister(companyId: number): Promise<AssetRegister> {
  return readSnapshot(async (client) => {
    const { rows: companies } = await client.query<{ name: string | null }>(
      'SELECT name FROM companies WHERE id = $1',
      [companyId],
    );
    // The subquery always yields one row, so an asset without a schedule is listed with zeros.
    // What is accumulated beyond the posted months was recorded elsewhere: 300 accumulated with
    // 150 posted gives a prior depreciation of 150. Due is what is still open up to today.
    const { rows: assets } = await client.query<ListedAsset>(
      `SELECT asset.*, company.name AS company_name, accumulated_depreciation - posted AS prior_depreciation,
         due AS due_depreciation
       FROM fixed_assets asset
       JOIN companies company ON company.id = company_id
       CROSS JOIN LATERAL (
         SELECT COALESCE(sum(depreciation_amount) FILTER (WHERE posted), 0) AS posted,
           COALESCE(sum(depreciation_amount) FILTER (WHERE NOT posted AND period_date <= $2), 0) AS due
         FROM depreciation_schedules WHERE asset_id = asset.id
       ) schedule
       WHERE company_id = $1 ORDER BY purchase_date DESC, asset.id DESC`,
      [companyId, todayLocal()],
    );
    return { assets, summary: summarize(assets), companyName: companies[0]?.name || 'Unknown Company' };
  });
}

function summarize(assets: readonly FixedAsset[]): AssetRegister['summary'] {
  // Any disposal date takes an asset out of the sums, even one that lies ahead.
  const inService = assets.filter((asset) => asset.disposal_date === null);
  // Adding up in cents keeps the sums exact, and only the results become numbers.
  const cost = sumCents(inService.map((asset) => asset.purchase_cost));
  const depreciation = sumCents(inService.map((asset) => asset.accumulated_depreciation));
  return {
    totalCost: centsToNumber(cost),
    totalDepreciation: centsToNumber(depreciation),
    netBookValue: centsToNumber(cost - depreciation),
  };
}

type AssetRow = FixedAsset & { updated_at: Date | null };

export function addAsset({ companyId, actor }: Author, body: unknown): Promise<AssetRow> {
  // A new asset has no posted months, so its accumulated depreciation is just the prior one. The
  // body is checked before saveOnce is called.
  const columns = withDepreciation(readAsset(fieldsOf(body)), []);
  return saveOnce(companyId, body, async (client) => {
    const asset = await insertRow<AssetRow>(client, 'fixed_assets', companyId, columns);
    auditChange(client, companyId, actor, 'fixed asset', asset.id, 'create', `Fixed asset "${asset.asset_name}" added`);
    return asset;
  });
}

/** What the body says nothing of stays, as do posted months; a schedule's others follow from what the asset is now. */
export function changeAsset({ companyId, actor }: Author, id: number, body: unknown): Promise<AssetRow> {
  const fields = fieldsOf(body);
  // The id is not part of the body, so it is added: equal bodies for two assets must not look like
  // the same request.
  return saveOnce(companyId, { ...fields, id }, async (client) => {
    const stored = await holdRecord<AssetRow>(client, 'fixed_assets', companyId, id, fields.updated_at, missingAsset);
    const schedule = await readPeriods(client, id);
    // The table stores only the total, so the part recorded elsewhere is found by taking off the
    // posted months. It has to be known before the body is merged, or posted months would count
    // twice.
    const prior_depreciation = centsToDecimal(toCents(stored.accumulated_depreciation)! - sumPosted(schedule));
    // Later spreads win: the body over the derived prior depreciation, and that over the stored
    // row. The merged whole is checked again, so a new cost must also fit the stored salvage
    // value.
    const columns = withDepreciation(readAsset({ ...stored, prior_depreciation, ...fields }), schedule);
    const asset = (await updateRow<AssetRow>(client, 'fixed_assets', companyId, id, {
      ...columns,
      updated_at: new Date(),
    }))!;
    // An asset without a schedule gets none here; the first one is made only on request.
    if (schedule.length > 0) await planAnew(client, companyId, asset);
    auditChange(client, companyId, actor, 'fixed asset', id, 'update', `Fixed asset "${asset.asset_name}" changed`);
    return asset;
  });
}

export function deleteAsset({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    const asset = await holdRecord<AssetRow>(client, 'fixed_assets', companyId, id, undefined, missingAsset);
    // Posted months have entries in the books that would lose their asset. Open months do not
    // stand in the way and go with the row.
    if ((await readPeriods(client, id)).some(({ posted }) => posted))
      throw badRequest('Its depreciation is in the books. Take it back first, or enter when the asset was sold.');
    await client.query('DELETE FROM fixed_assets WHERE id = $1', [id]);
    auditChange(client, companyId, actor, 'fixed asset', id, 'delete', `Fixed asset "${asset.asset_name}" deleted`);
  });
}

/** What was recorded elsewhere and what is posted here come to the asset's depreciation, within what it may lose. */
function withDepreciation(
  { priorCents, ...columns }: ReturnType<typeof readAsset>,
  schedule: readonly DepreciationPeriod[],
): Columns {
  // The limit itself is allowed: with 300 recorded and no salvage value a cost of 300 passes, and
  // 299 is refused.
  const recordedCents = priorCents + sumPosted(schedule);
  if (recordedCents > toCents(columns.purchase_cost)! - toCents(columns.salvage_value)!)
    throw badRequest('More depreciation is recorded already than the cost less the salvage value');
  const { disposal_date: disposal } = columns;
  // Only year and month are compared, which works on text since both are written as "2024-03". A
  // sale on 2024-03-31 conflicts with a posted March but not with February.
  const later = schedule.find(
    ({ posted, period_date: date }) => posted && disposal !== null && date.slice(0, 7) >= disposal.slice(0, 7),
  );
  if (later)
    throw badRequest(
      `Depreciation ends before the month of the sale, but ${monthOf(later.period_date)} is posted. Take it back first.`,
    );
  // priorCents is no column of the table and is left out; it lives on only within the total.
  return { ...columns, accumulated_depreciation: centsToDecimal(recordedCents) };
}

const sumPosted = (schedule: readonly DepreciationPeriod[]): number =>
  sumCents(schedule.filter(({ posted }) => posted).map((period) => period.depreciation_amount));

/**
 * Reads a whole asset, from a new body or from a stored row merged with one, so the same rules
 * hold for both. Money is compared in cents and returned as decimals for the database.
 */
function readAsset(fields: Record<string, unknown>) {
  const asset_name = readText(fields.asset_name);
  const purchase_date = readDate(fields.purchase_date);
  if (!asset_name || !purchase_date) throw badRequest('The name and the purchase date are required');
  const costCents = readAmount(fields.purchase_cost);
  if (costCents === null) throw badRequest('The cost must be above 0');
  // An empty value means 0, while one that cannot be read is refused. A salvage value equal to the
  // cost passes and leaves nothing to depreciate.
  const salvageCents = isEmptyField(fields.salvage_value) ? 0 : readCents(fields.salvage_value);
  if (salvageCents === null || salvageCents < 0 || salvageCents > costCents)
    throw badRequest('The salvage value must be 0 or more, and not above the cost');
  // readId serves here as a reader of whole numbers above 0.
  const useful_life_years = readId(fields.useful_life_years);
  if (!useful_life_years || useful_life_years > longestLife)
    throw badRequest(`The useful life must be 1 to ${longestLife} years`);
  const depreciation_method = fields.depreciation_method || 'straight-line';
  if (!isDepreciationMethod(depreciation_method))
    throw badRequest(`depreciation_method must be one of: ${Object.keys(depreciationMethods).join(', ')}`);
  const priorCents = isEmptyField(fields.prior_depreciation) ? 0 : readCents(fields.prior_depreciation);
  if (priorCents === null || priorCents < 0) throw badRequest('The depreciation so far must be 0 or more');
  const disposal_date = readDate(fields.disposal_date);
  // A sale on the day of purchase is accepted.
  if (disposal_date !== null && disposal_date < purchase_date)
    throw badRequest('An asset is not sold before it is bought');
  return {
    priorCents,
    disposal_date,
    asset_number: readText(fields.asset_number),
    asset_name,
    category: readText(fields.category),
    purchase_date,
    purchase_cost: centsToDecimal(costCents),
    salvage_value: centsToDecimal(salvageCents),
    useful_life_years,
    depreciation_method,
    notes: readText(fields.notes),
  };
}
