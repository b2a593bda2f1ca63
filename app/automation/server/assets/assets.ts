// The register of a company's fixed assets.
import { readAmount, readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber, sumCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { readSnapshot } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Columns, insertRow } from '../../../frame/server/rows.ts';
import {
  type AssetRegister,
  depreciationMethods,
  type FixedAsset,
  isDepreciationMethod,
  type ListedAsset,
} from '../../common/depreciation.ts';

const longestLife = 100;

export function readRegister(companyId: number): Promise<AssetRegister> {
  return readSnapshot(async (client) => {
    const { rows: companies } = await client.query<{ name: string | null }>(
      'SELECT name FROM companies WHERE id = $1',
      [companyId],
    );
    const { rows: assets } = await client.query<ListedAsset>(
      `SELECT asset.*, company.name AS company_name
       FROM fixed_assets asset JOIN companies company ON company.id = company_id
       WHERE company_id = $1 ORDER BY purchase_date DESC, asset.id DESC`,
      [companyId],
    );
    return { assets, summary: summarize(assets), companyName: companies[0]?.name || 'Unknown Company' };
  });
}

function summarize(assets: readonly FixedAsset[]): AssetRegister['summary'] {
  const inService = assets.filter((asset) => asset.disposal_date === null);
  const cost = sumCents(inService.map((asset) => asset.purchase_cost));
  const depreciation = sumCents(inService.map((asset) => asset.accumulated_depreciation));
  return {
    totalCost: centsToNumber(cost),
    totalDepreciation: centsToNumber(depreciation),
    netBookValue: centsToNumber(cost - depreciation),
  };
}

export function addAsset({ companyId, actor }: Author, body: unknown): Promise<FixedAsset> {
  const columns = readAsset(fieldsOf(body));
  return saveOnce(companyId, body, async (client) => {
    const asset = await insertRow<FixedAsset>(client, 'fixed_assets', companyId, columns);
    auditChange(client, companyId, actor, 'fixed asset', asset.id, 'create', `Fixed asset "${asset.asset_name}" added`);
    return asset;
  });
}

function readAsset(fields: Record<string, unknown>): Columns {
  const asset_name = readText(fields.asset_name);
  const purchase_date = readDate(fields.purchase_date);
  if (!asset_name || !purchase_date) throw badRequest('The name and the purchase date are required');
  const costCents = readAmount(fields.purchase_cost);
  if (costCents === null) throw badRequest('The cost must be above 0');
  const salvageCents = isEmptyField(fields.salvage_value) ? 0 : readCents(fields.salvage_value);
  if (salvageCents === null || salvageCents < 0 || salvageCents > costCents)
    throw badRequest('The salvage value must be 0 or more, and not above the cost');
  const useful_life_years = readId(fields.useful_life_years);
  if (!useful_life_years || useful_life_years > longestLife)
    throw badRequest(`The useful life must be 1 to ${longestLife} years`);
  const depreciation_method = fields.depreciation_method || 'straight-line';
  if (!isDepreciationMethod(depreciation_method))
    throw badRequest(`depreciation_method must be one of: ${Object.keys(depreciationMethods).join(', ')}`);
  return {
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
