// What documents post for their taxes. A sale owes each component's tax on the component's liability account; of a purchase
// what is recoverable waits on an asset account to be claimed back, and the rest is a cost. The amounts are those of the
// document: here they are only divided, to the cent.
import { centsToNumber, sumPercentages, toCents } from '../../frame/common/money.ts';
import { prepared, type Runner, type Transaction } from '../../frame/server/database.ts';
import { type TaxComponent, taxLabel } from '../common/tax-codes.ts';
import { type CodeTax, splitTax } from '../common/tax-split.ts';
import { getOrCreateSalesTaxExpenseAccount, getOrCreateSalesTaxPayableAccount } from './tax-accounts.ts';

export interface TaxLine {
  account_id: number;
  /** Below 0 where a document takes more tax back than it charges. */
  cents: number;
  memo: string;
}

/**
 * The credit side of a document's sales tax, for all of its codes at once: `taxByCode` has the amounts. A credit to the
 * customer debits the same lines. Tax without a usable code is owed on the general account for sales tax.
 */
export async function resolveSalesTaxCreditLines(
  client: Transaction,
  companyId: number,
  taxes: readonly CodeTax[],
): Promise<TaxLine[]> {
  const lines = (await divide(client, companyId, taxes)).map(saleLine);
  return withAccounts(lines, () => getOrCreateSalesTaxPayableAccount(client, companyId));
}

/** The debit side of the tax on a purchase: what can't be claimed back is an expense. */
export async function resolveBillTaxDebitLines(
  client: Transaction,
  companyId: number,
  taxes: readonly CodeTax[],
): Promise<TaxLine[]> {
  const lines = (await divide(client, companyId, taxes)).map(purchaseLine);
  return withAccounts(lines, () => getOrCreateSalesTaxExpenseAccount(client, companyId));
}

/** The sales tax of one code, or null when the code has nothing to divide it by. */
export async function resolveTaxCodeSplit(
  client: Transaction,
  companyId: number,
  taxCodeId: number | null,
  taxCents: number,
): Promise<TaxLine[] | null> {
  const shares = await divideByCode(client, companyId, taxCodeId, taxCents);
  return shares && withAccounts(shares.map(saleLine), () => getOrCreateSalesTaxPayableAccount(client, companyId));
}

/** The same for a purchase. What can't be claimed back has no account: the caller says whose cost it is. */
export async function resolveBillTaxSplit(
  client: Runner,
  companyId: number,
  taxCodeId: number | null,
  taxCents: number,
): Promise<UnplacedLine[] | null> {
  const shares = await divideByCode(client, companyId, taxCodeId, taxCents);
  return shares?.map(purchaseLine) ?? null;
}

/** The whole rate of a code in percent; 0 for none and for one that the company doesn't have. */
export async function getTaxCodeTotalRate(
  client: Runner,
  companyId: number,
  taxCodeId: number | null,
): Promise<number> {
  const { rows } = await client.query<{ rate: number }>(
    'SELECT COALESCE(sum(rate), 0)::float AS rate FROM tax_code_components WHERE company_id = $1 AND tax_code_id = $2',
    [companyId, taxCodeId],
  );
  return rows[0]!.rate;
}

export interface PurchaseTax {
  taxAmount: number;
  totalRate: number;
  split: { account_id: number; account_name: string; amount: number; memo: string }[];
}

/** The tax on a purchase that isn't saved yet, for the screen that asks. */
export async function priceTaxOfPurchase(
  client: Transaction,
  companyId: number,
  taxCodeId: number,
  base: number | string,
): Promise<PurchaseTax> {
  const totalRate = await getTaxCodeTotalRate(client, companyId, taxCodeId);
  const cents = sumPercentages([{ cents: Math.max(toCents(base) ?? 0, 0), percent: Math.max(totalRate, 0) }]);
  const lines = await resolveBillTaxDebitLines(client, companyId, [{ taxCodeId, cents }]);
  const { rows } = await client.query<{ id: number; account_name: string }>(
    'SELECT id, account_name FROM accounts WHERE company_id = $1 AND id = ANY ($2)',
    [companyId, lines.map((line) => line.account_id)],
  );
  const names = new Map(rows.map((account) => [account.id, account.account_name]));
  const split = lines.map(({ account_id, cents, memo }) => {
    return { account_id, account_name: names.get(account_id) ?? 'Tax', amount: centsToNumber(cents), memo };
  });
  return { taxAmount: centsToNumber(cents), totalRate, split };
}

type UnplacedLine = Omit<TaxLine, 'account_id'> & { account_id: number | null };

type PostedComponent = Pick<TaxComponent, 'name' | 'rate' | 'liability_account_id' | 'itc_account_id'>;

/** A part of a document's tax; without a component when its rate was typed by hand. */
interface TaxShare {
  component: PostedComponent | null;
  cents: number;
}

const componentsOfCodes = prepared(
  `SELECT tax_code_id, name, rate::float, liability_account_id, CASE WHEN recoverable THEN itc_account_id END AS itc_account_id
   FROM tax_code_components WHERE company_id = $1 AND tax_code_id = ANY ($2) ORDER BY sort_order, id`,
);

async function divide(client: Runner, companyId: number, taxes: readonly CodeTax[]): Promise<TaxShare[]> {
  const codeIds = taxes.map(({ taxCodeId }) => taxCodeId).filter((id) => id !== null);
  const { rows } =
    codeIds.length === 0
      ? { rows: [] }
      : await client.query<PostedComponent & { tax_code_id: number }>(componentsOfCodes, [companyId, codeIds]);
  const components = Map.groupBy(rows, (component) => component.tax_code_id);
  return taxes.flatMap(({ taxCodeId, cents }): TaxShare[] => {
    if (cents === 0) return [];
    const shares = splitTax(cents, components.get(taxCodeId ?? 0) ?? []);
    return shares.length > 0 ? shares : [{ component: null, cents }];
  });
}

async function divideByCode(
  client: Runner,
  companyId: number,
  taxCodeId: number | null,
  cents: number,
): Promise<TaxShare[] | null> {
  const shares = await divide(client, companyId, cents > 0 ? [{ taxCodeId, cents }] : []);
  return shares[0]?.component ? shares : null;
}

/** Reports and repairs know the tax of a sale by the beginning of its memo. */
function saleLine({ component, cents }: TaxShare): UnplacedLine {
  const memo = `Sales tax - ${component ? taxLabel(component) : 'manual rate'}`;
  return { account_id: component?.liability_account_id ?? null, cents, memo };
}

/** The tax on a purchase, whether it was a cost or can be claimed back: a condition on a journal `line`. */
export const isPurchaseTaxSql = "(line.memo LIKE 'Sales tax on bill - %' OR line.memo LIKE '%\\% paid (ITC)')";

function purchaseLine({ component, cents }: TaxShare): UnplacedLine {
  if (!component) return { account_id: null, cents, memo: 'Sales tax on bill - manual rate' };
  const { itc_account_id } = component;
  const label = taxLabel(component);
  return {
    account_id: itc_account_id,
    cents,
    memo: itc_account_id ? `${label} paid (ITC)` : `Sales tax on bill - ${label}`,
  };
}

/** Puts the lines without an account on the one that is found for them, which is looked for only if there are any. */
async function withAccounts(lines: readonly UnplacedLine[], find: () => Promise<number>): Promise<TaxLine[]> {
  const usual = lines.some((line) => line.account_id === null) ? await find() : 0;
  return lines.map((line) => ({ ...line, account_id: line.account_id ?? usual }));
}
