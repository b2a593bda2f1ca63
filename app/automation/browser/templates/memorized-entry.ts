// A memorized entry in the shape in which forms open stored ones.
import type { TemplateKeeper } from '../../../checks/browser/template-editing.ts';
import { findBankLine } from '../../../checks/common/entry-shape.ts';
import type { Account } from '../../../frame/browser/lists.ts';
import { request } from '../../../frame/browser/request.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { StoredEntry, StoredLine } from '../../../ledger/browser/journal/journal-lines.ts';
import {
  entryTypeOf,
  type MemorizedTransaction,
  type TemplateData,
  withoutCheckNumber,
} from '../../common/templates.ts';

/** The id 0 says that it isn't in the books. A check comes without its number, which another one has. */
export async function readMemorizedEntry(template: MemorizedTransaction, date: string): Promise<StoredEntry> {
  // The type is read from the content, not from the template's own transaction_type, which is
  // 'transaction' for checks and deposits alike.
  const type = entryTypeOf(template.template_data);
  const data = type === 'Check' ? withoutCheckNumber(template.template_data) : template.template_data;
  // Lines and party don't depend on each other, so they are read side by side. If either request
  // fails, the whole entry is rejected and no half-filled form opens.
  const [entries, party] = await Promise.all([readLines(data), readParty(data)]);
  // The total is the sum of the debits alone: 900 debited to rent and 900 credited to the bank
  // make 900, not 1800. Adding whole cents avoids the rounding errors of decimal fractions. An
  // empty description gives way to the template's name, too.
  return {
    id: 0,
    transaction_date: date,
    transaction_type: type,
    reference_number: data.reference ?? null,
    description: data.description || template.template_name,
    total_amount: centsToDecimal(entries.reduce((sum, line) => sum + (toCents(line.debit) ?? 0), 0)),
    is_voided: false,
    print_later: false,
    payee_address: data.payee_address ?? null,
    ...party,
    class_id: (data.class_id as number) ?? null,
    location_id: (data.location_id as number) ?? null,
    owner_type: null,
    owner_id: null,
    owner_refusal: null,
    entries,
    tracking_assignments: data.tracking_assignments as StoredEntry['tracking_assignments'],
  };
}

/**
 * What a caller needs to handle either form alike: the id of its modal and a way to open it with
 * an entry.
 */
interface EntryForm {
  modalId: string;
  /** With a `keeper` the form changes the template. */
  open(entry: StoredEntry, keeper?: TemplateKeeper): Promise<boolean>;
}

const checkForm: EntryForm = {
  modalId: 'writeCheckModal',
  // The form's module is loaded only when a check is opened, not together with this one.
  open: async (entry, keeper) =>
    (await import('../../../checks/browser/checks/check-form.ts')).openStoredCheck(entry, keeper),
};

const depositForm: EntryForm = {
  modalId: 'makeDepositModal',
  // Loaded on demand like the check form, and called with the same two arguments.
  open: async (entry, keeper) =>
    (await import('../../../checks/browser/deposits/deposit-form.ts')).openMakeDepositModal(entry, keeper),
};

/** Checks and deposits have forms of their own, unless their lines have another shape. */
export function findOwnForm({ transaction_type: type, entries }: StoredEntry): EntryForm | null {
  // A check takes money out of the bank and so needs its bank line on the credit side; a deposit
  // needs it on the debit side. An entry of another type, or one without such a line, gives null,
  // and the caller has to show it some other way.
  if (type === 'Check' && findBankLine(entries, 'credit')) return checkForm;
  return type === 'Deposit' && findBankLine(entries, 'debit') ? depositForm : null;
}

/**
 * Content without a list of entries gives no lines, and the accounts aren't requested at all.
 */
async function readLines({ entries }: TemplateData): Promise<StoredLine[]> {
  if (!Array.isArray(entries)) return [];
  // Those that were put aside are named too: their lines would get lost otherwise.
  const accounts = await request<Account[]>('GET', '/api/accounts?includeInactive=true');
  // A map by id spares a search through all accounts for each line.
  const byId = new Map(accounts.map((account) => [account.id, account]));
  return entries.map((line, index) => {
    // An account that isn't in the list leaves name and type empty, but the line stays with its
    // amounts, so debits and credits still match.
    const account = byId.get(line.account_id);
    // The ids are just positions counted from 1, since these lines have none in the books. A
    // missing debit or credit becomes zero.
    return {
      id: index + 1,
      account_id: line.account_id,
      account_name: account?.account_name ?? '',
      account_type: account?.account_type ?? '',
      debit: centsToDecimal(toCents(line.debit) ?? 0),
      credit: centsToDecimal(toCents(line.credit) ?? 0),
      memo: line.memo ?? null,
      entity_type: line.entity_type ?? null,
      entity_id: line.entity_id ?? null,
      entity_name: line.entity_name ?? null,
      class_id: line.class_id ?? null,
      location_id: line.location_id ?? null,
    };
  });
}

type PartyOfEntry = Pick<StoredEntry, 'entity_type' | 'entity_id' | 'entity_name'>;

/**
 * The template keeps only the type and id of its party, so the name is looked up and is the
 * current one.
 */
async function readParty({ party }: TemplateData): Promise<PartyOfEntry> {
  const { entity_type: type, entity_id: id } = fieldsOf(party) as Partial<PartyOfEntry>;
  // Without an id, or with a type other than customer or vendor, there is no party and no request.
  // The check also limits which paths can be built below.
  if ((type !== 'customer' && type !== 'vendor') || !id)
    return { entity_type: null, entity_id: null, entity_name: null };
  // The type gives both the path and the column: for vendor 7 it reads /api/vendors/7 and takes
  // vendor_name.
  const record = await request<Record<string, string>>('GET', `/api/${type}s/${id}`);
  return { entity_type: type, entity_id: id, entity_name: record[`${type}_name`] ?? null };
}
