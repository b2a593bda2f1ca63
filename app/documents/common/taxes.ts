// The tax of a stored document by tax code, as its journal entry posts it and its paper names it.
import { toCents } from '../../frame/common/money.ts';
import { type CodeTax, type TaxedLine, taxByCode } from '../../tax/common/tax-split.ts';

type Decimal = number | string | null;

export interface TaxedDocument {
  /** Percent, for lines without a rate of their own. */
  tax_rate?: Decimal;
  tax_code_id?: number | null;
  tax_amount: Decimal;
}

export interface TaxedDocumentLine {
  amount: Decimal;
  tax_rate?: Decimal;
  tax_code_id?: number | null;
}

/** By the codes of the lines, where they make up the document's tax; an imported one may only know its sum. */
export function documentTaxes(document: TaxedDocument, lines: readonly TaxedDocumentLine[]): CodeTax[] {
  const taxCents = toCents(document.tax_amount) ?? 0;
  const byCode = taxByCode(lines.map((line) => taxedLine(document, line)));
  const isWhole = byCode.reduce((sum, tax) => sum + tax.cents, 0) === taxCents;
  return isWhole ? byCode : [{ taxCodeId: document.tax_code_id ?? null, cents: taxCents }];
}

/** The document's code stands behind every line that is taxed at the document's rate. */
export function taxedLine(document: TaxedDocument, line: TaxedDocumentLine): TaxedLine {
  const usual = document.tax_rate ?? 0;
  const percent = line.tax_rate ?? usual;
  const usualCode = Number(percent) === Number(usual) ? (document.tax_code_id ?? null) : null;
  return { cents: toCents(line.amount) ?? 0, percent, taxCodeId: line.tax_code_id ?? usualCode };
}
