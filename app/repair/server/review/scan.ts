// Looks through a company's books for what older versions and imports have left, with the repair of each fault. A scan
// changes nothing: the plans are made in transactions that are always taken back.
import { batchesOf } from '../../../frame/common/batches.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { appVersion } from '../../../frame/server/branding.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { getLockDate } from '../../../ledger/server/year-end/period-lock.ts';
import { tryOut } from '../../../receivables/server/gateways/bookings.ts';
import type { Finding, FindingCategory, Fix, FixLine, ScanAnswer } from '../../common/review.ts';
import { reasonOf } from '../reasons.ts';
import { type Found, type FoundItem, findAllFaults, type Plan, type PlanScope, type RepairKind } from './kind.ts';
import { repairKinds } from './kinds.ts';

/** Of each kind, so many findings are shown. */
const shownFindings = 200;

/** An account that a plan needs and creates keeps others waiting who need it too: so briefly that nobody notices. */
const plansAtOnce = 10;

/** `seesPay`: whoever reads the findings may know what colleagues earn. */
export async function scanBooks(author: Author, seesPay = true): Promise<Omit<ScanAnswer, 'can_apply' | 'history'>> {
  const { companyId } = author;
  const lockDate = await getLockDate(companyId);
  // The lock date is read once and goes into the scope of every plan, so all plans of one scan and
  // the first open day in the answer rest on the same date.
  const scope = { ...author, lockDate };
  const categories: FindingCategory[] = [];
  const found = await searchForAll(companyId);
  // The searches are over by now, and each result sits at the index of its kind. The plans are
  // made for one kind after the other, so the categories keep the order of repairKinds.
  for (const [index, kind] of repairKinds.entries())
    categories.push(await showKind(scope, kind, found[index]!, seesPay));
  await noteOutcome(companyId, categories);
  // Without a lock both dates are null. A lock through 2024-12-31 makes 2025-01-01 the first open
  // day.
  return { categories, lock_date: lockDate, first_open_day: lockDate && addDays(lockDate, 1) };
}

/** Two at a time: whoever works meanwhile has the rest of the machine. */
async function searchForAll(companyId: number): Promise<PromiseSettledResult<Found>[]> {
  const found: PromiseSettledResult<Found>[] = [];
  // Both workers draw from this one iterator, so each kind is handed out once, and whoever
  // finishes early takes the next. Calling entries() inside searchOn would search everything
  // twice.
  const waiting = repairKinds.entries();
  const searchOn = async () => {
    // A failed search is kept as a rejected result instead of being thrown: otherwise it would end
    // its worker and fail the whole scan. The index puts each result in its place, whichever
    // search ends first.
    for (const [index, kind] of waiting)
      found[index] = (await Promise.allSettled([findAllFaults(kind, companyId, shownFindings)]))[0];
  };
  await Promise.all([searchOn(), searchOn()]);
  return found;
}

/**
 * Turns one search into a category for display. A failure of the search or of the planning stays
 * within this category, so the other kinds are still shown.
 */
async function showKind(
  scope: PlanScope,
  kind: RepairKind,
  search: PromiseSettledResult<Found>,
  seesPay: boolean,
): Promise<FindingCategory> {
  const { key, title, what, why } = kind;
  const mode = kind.plan ? 'repair' : 'review';
  const category = {
    key,
    title,
    what,
    why,
    mode,
    count: 0,
    shown: 0,
    total_amount: 0,
    repairable_count: 0,
    items: [],
  } as const;
  try {
    // Thrown again inside the try, so that a failed search and a failed plan are reported in the
    // same way.
    if (search.status === 'rejected') throw search.reason;
    const found = search.value;
    // Pay rows are taken out before anything is planned or described. The count and the total are
    // reduced for them below, so neither includes the rows that were held back here.
    const hidden = seesPay ? [] : found.rows.filter((row) => row.is_pay);
    const items = await withPlans(
      scope,
      kind,
      found.rows.filter((row) => !hidden.includes(row)),
    );
    // The total is made of absolute amounts, so a hidden row lowers it whatever its sign: 150.00
    // with a hidden row of -50.00 leaves 15000 - 5000 cents, which is 100.00.
    const totalCents = hidden.reduce((sum, { amount }) => sum - Math.abs(toCents(amount)!), found.totalCents);
    return {
      ...category,
      count: found.count - hidden.length,
      shown: items.length,
      total_amount: centsToNumber(totalCents),
      repairable_count: items.filter((item) => item.repairable).length,
      items,
    };
  } catch (error) {
    // The figures fall back to the zeros above, even if the search itself had found something.
    // noteOutcome therefore counts nothing repairable for a kind that failed.
    return { ...category, items: [], error: reasonOf(error) };
  }
}

async function withPlans(scope: PlanScope, kind: RepairKind, rows: readonly FoundItem[]): Promise<Finding[]> {
  const findings: Finding[] = [];
  if (rows.length === 0) return findings;
  // Read outside the trial transactions, so accounts that a plan creates are missing here. That is
  // how showFix recognises a new account.
  const known = await readAccounts(database, scope.companyId);
  for (const batch of batchesOf(rows, plansAtOnce)) {
    if (!kind.plan) findings.push(...batch.map((row) => findingOf(kind, row)));
    else
      await tryOut(async (client) => {
        const planned: { row: FoundItem; plan?: Plan; reason?: string }[] = [];
        // Each plan runs in a savepoint of its own. PostgreSQL refuses further statements after an
        // error until it is rolled back, so without this one failing plan would spoil the rest of
        // its batch. The failure becomes the reason why this row can't be repaired.
        for (const row of batch)
          planned.push(
            await client
              .savepoint(async () => ({ row, plan: await kind.plan!(client, scope, row) }))
              .catch((error: unknown) => ({ row, reason: reasonOf(error) })),
          );
        // Must be read with this client and after the last plan of the batch: only this
        // transaction sees the accounts that the plans have just created, and their names are
        // needed for display.
        const accounts = await readAccounts(client, scope.companyId);
        for (const { row, plan, reason } of planned) {
          // With a plan, this overrides the `repairable: false` that findingOf sets. Without one,
          // only the reason is added.
          const told = plan ? { repairable: true, fix: showFix(plan, accounts, known) } : { reason };
          findings.push({ ...findingOf(kind, row), ...told });
        }
      });
  }
  return findings;
}

/**
 * The finding as it is without a plan. Amounts lose their sign, so -12.50 is shown as 12.50. An id
 * of the source document is given only where the document isn't itself an entry.
 */
function findingOf(kind: RepairKind, row: FoundItem): Finding {
  const { document, problem } = kind.describe(row);
  return {
    key: row.item_key,
    document,
    problem,
    date: row.date,
    amount: centsToNumber(Math.abs(toCents(row.amount)!)),
    party: row.party,
    source_transaction_id: row.source_transaction_id ?? null,
    transaction_id: row.source_transaction_id ?? null,
    source_document_id: document.type === 'transaction' ? null : document.id,
    repairable: false,
  };
}

type Accounts = Map<number, { account_name: string; account_type: string }>;

async function readAccounts(client: Runner, companyId: number): Promise<Accounts> {
  const { rows } = await client.query<{ id: number; account_name: string; account_type: string }>(
    'SELECT id, account_name, account_type FROM accounts WHERE company_id = $1',
    [companyId],
  );
  return new Map(rows.map(({ id, ...account }) => [id, account]));
}

function showFix(plan: Plan, accounts: Accounts, known: Accounts): Fix {
  const show = (lines: readonly EntryLine[]): FixLine[] =>
    lines.map((line) => {
      const account = accounts.get(line.account_id);
      // A missing side counts as 0, so that the arithmetic below always has two numbers.
      const [debit, credit] = [toCents(line.debit) ?? 0, toCents(line.credit) ?? 0];
      // Debit less credit stays the same when sides are swapped: a debit of -30.00 with a credit
      // of 20.00 becomes a debit of 0 and a credit of 50.00, which is -50.00 both ways.
      return {
        account_id: line.account_id,
        account_name: account?.account_name ?? `Account #${line.account_id}`,
        account_type: account?.account_type ?? null,
        new_account: !known.has(line.account_id),
        // What is below 0 is posted on the other side.
        debit: centsToNumber(Math.max(debit, 0) + Math.max(-credit, 0)),
        credit: centsToNumber(Math.max(credit, 0) + Math.max(-debit, 0)),
        memo: line.memo ?? null,
        customer_id: line.entity_type === 'customer' ? (line.entity_id ?? null) : null,
      };
    });
  // carryOut is taken out here so that it doesn't reach the answer. The lists of lines are taken
  // out because they have to go through show first; whatever else the plan has passes unchanged.
  const { carryOut: _, lines, kept, current, differences, rebuilt, ...fix } = plan;
  // An optional list that the plan lacks leaves no key at all, whereas an empty one is sent as an
  // empty list.
  return {
    ...fix,
    lines: show(lines),
    ...(kept && { kept: { ...kept, lines: show(kept.lines) } }),
    ...(current && { current: show(current) }),
    ...(differences && { differences: show(differences) }),
    ...(rebuilt && { rebuilt: show(rebuilt) }),
  };
}

async function noteOutcome(companyId: number, categories: readonly FindingCategory[]): Promise<void> {
  const repairable = categories.reduce((sum, category) => sum + category.repairable_count, 0);
  // Selecting from companies instead of inserting plain values means that a company that no longer
  // exists gets no row, and the foreign key has nothing to object to. A later scan overwrites the
  // row, so a count of 0 ends the notice.
  await database.query(
    `INSERT INTO review_repair_notices (company_id, program_version, repairable_count)
     SELECT id, $2, $3 FROM companies WHERE id = $1
     ON CONFLICT (company_id) DO UPDATE SET program_version = excluded.program_version, repairable_count = excluded.repairable_count`,
    [companyId, appVersion, repairable],
  );
}

/** Whether the latest scan by this version of the program has found something to repair. */
export async function hasNotice(companyId: number): Promise<boolean> {
  // No columns are selected, because only the number of rows matters. It is 0 or 1, since
  // company_id is the primary key.
  const { rowCount } = await database.query(
    'SELECT FROM review_repair_notices WHERE company_id = $1 AND program_version = $2 AND repairable_count > 0',
    [companyId, appVersion],
  );
  return rowCount > 0;
}
