// The vendors of a company as the tax office sees them: who stands for whom, who gets a 1099, and what they were paid.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { maskOf } from '../../../frame/server/identity-numbers.ts';
import { type Paging, paginationOf } from '../../../frame/server/paging.ts';
import { revealTaxNumber } from '../../../parties/server/tax-numbers.ts';
import {
  type ContractorList,
  type ContractorRow,
  type FormStatus,
  type TinType,
  thresholdOf,
} from '../../common/contractors.ts';
import { readTotals } from './contractor-payments.ts';
import { flagNameLookalikes, flagSharedTins } from './recipients.ts';

interface VendorRow {
  id: number;
  vendor_name: string;
  is_active: boolean;
  same_person_as_id: number | null;
  is_1099_eligible: boolean;
  tax_id: string | null;
  tin_type: TinType | null;
  w9_received: boolean;
  w9_received_date: string | null;
  /** Of the year's form that reports what the row was paid, even if it belongs to another row. */
  form_status: FormStatus | null;
}

/** One recipient of a 1099: the vendor row that carries it, and the rows linked to that. */
export interface Recipient {
  vendor: VendorRow;
  linked: VendorRow[];
  /** The canonical row's word, else that of a linked one. */
  isEligible: boolean;
  /** Whose number it is, by the same rule. */
  numbered: VendorRow | null;
  paidCents: number;
}

export const rowsOf = ({ vendor, linked }: Recipient): VendorRow[] => [vendor, ...linked];

/** By the ids of all their vendor rows. */
export async function readRecipients(
  client: Runner,
  companyId: number,
  taxYear: number,
): Promise<Map<number, Recipient>> {
  const totals = await readTotals(client, companyId, taxYear);
  const { rows } = await client.query<VendorRow>(
    `SELECT vendor.id, vendor_name, is_active, same_person_as_id, is_1099_eligible, tax_id, tin_type, w9_received,
       w9_received_date, form.status AS form_status
     FROM vendors vendor LEFT JOIN (
       SELECT DISTINCT ON (member.id) member.id, status FROM form_1099s form CROSS JOIN LATERAL (
         SELECT vendor_id AS id UNION SELECT value::integer FROM jsonb_array_elements_text(reported -> 'vendorIds')
       ) member
       WHERE company_id = $1 AND tax_year = $2 ORDER BY member.id, reported IS NULL
     ) form ON form.id = vendor.id
     WHERE vendor.company_id = $1 ORDER BY vendor_name`,
    [companyId, taxYear],
  );
  const linkedTo = Map.groupBy(rows, (row) => row.same_person_as_id);
  const recipients = new Map<number, Recipient>();
  for (const vendor of linkedTo.get(null) ?? []) {
    const linked = linkedTo.get(vendor.id) ?? [];
    const all = [vendor, ...linked];
    const isEligible = all.some((row) => row.is_1099_eligible);
    const numbered = all.find((row) => row.tax_id) ?? null;
    const recipient = { vendor, linked, isEligible, numbered, paidCents: totals.get(vendor.id) ?? 0 };
    for (const { id } of all) recipients.set(id, recipient);
  }
  return recipients;
}

export interface ContractorFilter {
  /** Every vendor row, as the setup shows them, in place of those who get a 1099. */
  all: boolean;
  search: string;
}

/** Highest paid first. Who is inactive is left off, together with the names linked to them. */
export async function listContractors(
  client: Runner,
  companyId: number,
  taxYear: number,
  { all, search }: ContractorFilter,
  paging: Paging | null,
): Promise<ContractorList> {
  const recipients = await readRecipients(client, companyId, taxYear);
  const carriers = [...recipients].filter(([id, { vendor }]) => id === vendor.id && vendor.is_active);
  // Who isn't marked yet may be the same person, too.
  const rows = carriers.map(([, recipient]) => carrierRow(recipient));
  flagNameLookalikes(flagSharedTins(rows));
  const listed = all
    ? [...rows, ...linkedRows(new Set(recipients.values()))]
    : rows.filter((row) => row.is_1099_eligible);
  const wanted = search.toLowerCase();
  const found = listed
    .filter((row) => [row.vendor_name, ...row.linked_names].some((name) => name.toLowerCase().includes(wanted)))
    .sort((a, b) => b.total_paid - a.total_paid || (a.vendor_name < b.vendor_name ? -1 : 1));
  const limits = thresholdOf(taxYear);
  const due = found.filter((row) => row.total_paid >= limits.threshold);
  const from = paging ? (paging.page - 1) * paging.pageSize : 0;
  const page = found.slice(from, paging ? from + paging.pageSize : undefined);
  return {
    ...limits,
    summary: {
      total_paid: centsToNumber(found.reduce((sum, row) => sum + toCents(row.total_paid)!, 0)),
      due_count: due.length,
      unnumbered_count: due.filter((row) => !row.tin).length,
    },
    inactive_due: [...new Set(recipients.values())]
      .filter(
        ({ vendor, isEligible, paidCents }) => !vendor.is_active && isEligible && paidCents >= limits.threshold * 100,
      )
      .map(({ vendor }) => vendor.vendor_name),
    vendors: page.map((row) => ({ ...row, tin: row.tin && maskOf(row.tin) })),
    ...(paging && { pagination: paginationOf(paging, found.length) }),
  };
}

/** With the number in full, by which rows of the same person are found. */
function carrierRow({ vendor, linked, isEligible, numbered, paidCents }: Recipient): ContractorRow {
  return {
    ...rowOf(vendor, paidCents),
    linked_names: linked.map((row) => row.vendor_name),
    is_1099_eligible: isEligible,
    tin: revealTaxNumber(numbered?.tax_id ?? null),
    tin_type: numbered?.tin_type ?? vendor.tin_type,
    w9_received: [vendor, ...linked].some((row) => row.w9_received),
    form_status: [vendor, ...linked].find((row) => row.form_status)?.form_status ?? null,
  };
}

/** Also those whose carrier was put aside since, so that they can be unlinked. */
function linkedRows(recipients: Iterable<Recipient>): ContractorRow[] {
  return [...recipients].flatMap(({ vendor, linked, paidCents }) =>
    linked
      .filter((row) => row.is_active || vendor.is_active)
      .map((row) => ({
        ...rowOf(row, paidCents),
        same_person_as_name: vendor.vendor_name,
        tin: revealTaxNumber(row.tax_id),
      })),
  );
}

function rowOf({ tax_id: _, ...row }: VendorRow, paidCents: number): ContractorRow {
  return { ...row, linked_names: [], same_person_as_name: null, tin: null, total_paid: centsToNumber(paidCents) };
}
