// Invoices that were posted more than once.
import { toCents } from '../../../../frame/common/money.ts';
import { badRequest } from '../../../../frame/server/refusal.ts';
import { setEntryOwner } from '../../../../ledger/server/journal/entry-owner.ts';
import { customerNameSql, type FoundRow, invoiceDocument, type RepairKind } from '../kind.ts';
import { nameJournals, readLines, referencesTo, removalPlan } from '../plans.ts';

/**
 * One entry posted under the invoice's number. `receivable` is its debits less credits on accounts
 * of the type Accounts Receivable, and `owner_id` is null unless the entry's owner is an invoice.
 */
interface Journal {
  id: number;
  date: string;
  receivable: string;
  balances: boolean;
  owner_id: number | null;
}

interface PostedTwice extends FoundRow {
  invoice_number: string;
  /**
   * The journal that the invoice itself points to. It may be null, and needn't be among
   * `journals`.
   */
  linked_id: number | null;
  journals: Journal[];
}

/**
 * Entries count as copies when they are of the type invoice, aren't voided and share a reference
 * number that is an invoice number of the company. The ids in $2 are invoices, so they are turned
 * into numbers before the entries are counted; otherwise a copy could be missed. `receivable`
 * travels as text, so that the decimal isn't read as a floating-point number from the JSON.
 */
export const duplicates: RepairKind<PostedTwice> = {
  key: 'duplicate_invoice_journal',
  title: 'Invoices posted more than once',
  what: 'Invoices with more than one journal entry, so that income and receivable are counted again.',
  why: 'Earlier versions posted the invoices of a batch a second time when the program started.',
  prefix: 'inv',
  itemType: 'invoice',
  comparesAll: true,
  find: `
    SELECT invoice.id, invoice_number, invoice_date AS date, total_amount AS amount, ${customerNameSql} AS party,
      transaction_id AS linked_id, COALESCE(transaction_id, (journals -> 0 ->> 'id')::integer) AS source_transaction_id, journals
    FROM (
      SELECT reference_number, json_agg(json_build_object(
        'id', copy.id, 'date', transaction_date, 'receivable', receivable::text, 'balances', balances,
        'owner_id', CASE WHEN owner_type = 'invoice' THEN owner_id END
      ) ORDER BY copy.id) AS journals
      FROM (
        SELECT id, reference_number, transaction_date, owner_type, owner_id, count(*) OVER (PARTITION BY reference_number) AS times
        FROM transactions
        WHERE company_id = $1 AND lower(transaction_type) = 'invoice' AND NOT is_voided AND reference_number <> ''
          AND owner_type IS DISTINCT FROM 'voided transaction'
          AND ($2::integer[] IS NULL OR reference_number IN (SELECT invoice_number FROM invoices WHERE id = ANY ($2)))
      ) copy CROSS JOIN LATERAL (
        SELECT COALESCE(sum(debit - credit) FILTER (WHERE account_type = 'Accounts Receivable'), 0) AS receivable,
          COALESCE(sum(debit - credit), 0) = 0 AS balances
        FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
        WHERE line.transaction_id = copy.id
      ) summed
      WHERE times > 1 GROUP BY reference_number
    ) posted
    JOIN invoices invoice ON invoice.company_id = $1 AND invoice_number = reference_number
    LEFT JOIN customers customer ON customer.id = customer_id`,
  describe: ({ id, invoice_number, journals }) => {
    const times = journals.length === 2 ? 'twice' : `${journals.length} times`;
    const names = nameJournals(journals.map((journal) => journal.id));
    return {
      document: invoiceDocument(id, invoice_number),
      problem: `Posted ${journals.length} times (journals ${names}), so its receivable and revenue are counted ${times}.`,
    };
  },
  // Decides which journal stays, refuses whenever a copy may be more than a copy, and only then
  // plans the removal. One doubtful copy refuses the repair for the whole invoice.
  async plan(client, scope, { id, invoice_number, amount, linked_id, journals }) {
    const kept = chooseKept(journals, linked_id, toCents(amount)!);
    const copies = journals.filter((journal) => journal !== kept);
    // Compared in cents. If the kept journal has 100.00 in receivables and a copy 120.00, the copy
    // may be a later edit, and removing it would lose that.
    const others = copies.filter((copy) => toCents(copy.receivable) !== toCents(kept.receivable));
    if (others.length > 0)
      throw badRequest(
        `Journal ${nameJournals(others.map((copy) => copy.id))} puts a different amount in A/R from journal #${kept.id}, so it may be a real edit, not a duplicate. Open them to review.`,
      );
    const copyIds = copies.map((copy) => copy.id);
    // Looks for other repairs that built on a copy. The last condition leaves out this invoice's
    // own row in the log: openLog has just inserted it in this transaction, and its source may be
    // one of the copies, so the repair would otherwise block itself.
    const { rowCount: isCorrected } = await client.query(
      `SELECT FROM review_repair_log
       WHERE company_id = $1 AND (source_transaction_id = ANY ($2) OR replaced_transaction_id = ANY ($2))
         AND NOT (category = 'duplicate_invoice_journal' AND document_id = $3)`,
      [scope.companyId, copyIds, id],
    );
    if (isCorrected)
      throw badRequest(
        'A correction from this tool was applied to the copy that would be removed. Undo that correction under "Repairs applied" first, then scan again.',
      );
    for (const copyId of copyIds) {
      // Removing a journal that other records point to would leave them without it, so any
      // reference ends the plan.
      const references = await referencesTo(client, copyId, id);
      if (references.length > 0)
        throw badRequest(
          `Journal #${copyId} is referenced by ${references.join(', ')}, so it is not removed automatically. Open it to review.`,
        );
    }
    // Also true when the invoice pointed to no journal at all.
    const isRelinked = kept.id !== linked_id;
    const label = `Invoice ${invoice_number}`;
    const plan = await removalPlan(client, scope, {
      journals: copies.map(({ id: copyId, date, owner_id }) => {
        // A copy without an invoice as its owner is passed on with none, not with an owner whose
        // id is null.
        return { id: copyId, date, owner: owner_id === null ? undefined : { type: 'invoice', id: owner_id } };
      }),
      label,
      memo: `Correction: duplicate journal on ${label}`,
      reference: `CORR-${invoice_number}`,
      ...(isRelinked && {
        note: ` The invoice is relinked to journal #${kept.id}, the copy that balances.`,
        watched: [
          { table: 'transactions', ids: [kept.id], columns: ['owner_type', 'owner_id'] },
          { table: 'invoices', ids: [id], columns: ['transaction_id'] },
        ],
        // Sets both directions of the link, from the invoice to the journal and back. `watched`
        // names exactly the columns written here, so the two must be changed together.
        async also() {
          await client.query('UPDATE invoices SET transaction_id = $2 WHERE id = $1', [id, kept.id]);
          await setEntryOwner(client, kept.id, { type: 'invoice', id });
        },
      }),
    });
    // The lines of the kept journal are added so that the plan shows what stays beside what goes.
    return { ...plan, kept: { id: kept.id, date: kept.date, lines: await readLines(client, [kept.id]) } };
  },
};

/** The one that the invoice names, unless it lost a line: then the copy that balances and comes closest to the total. */
function chooseKept(journals: readonly Journal[], linkedId: number | null, totalCents: number): Journal {
  // A journal that doesn't balance is no candidate, even if the invoice points to it.
  const balancing = journals.filter((journal) => journal.balances);
  const distance = (journal: Journal) => Math.abs(toCents(journal.receivable)! - totalCents);
  // The linked journal wins even when another is closer to the total. With a total of 100.00, an
  // unbalanced linked journal 7, and balanced copies 8 and 9 at 90.00 and 100.00, the distances
  // are 1000 and 0 cents, so 9 is kept. On a tie the lowest id wins.
  const kept =
    balancing.find((journal) => journal.id === linkedId) ??
    balancing.toSorted((one, other) => distance(one) - distance(other) || one.id - other.id)[0];
  if (kept) return kept;
  throw badRequest(
    'None of these journals balances, so which one to keep cannot be decided automatically. Open them, correct one and delete the others.',
  );
}
