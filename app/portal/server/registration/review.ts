// What a person decides of registrations: each becomes a new customer, joins one that is on file, or is turned down.
import { isEmptyField, validateEmail } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { saveFieldValues } from '../../../ledger/server/dimensions/custom-fields.ts';
import { customerKind } from '../../../parties/common/party-kinds.ts';
import { announceParty, type PartyRow } from '../../../parties/server/parties.ts';
import {
  type ProbableCustomer,
  type RegistrationStatus,
  regCustomerNameFrom,
  registrationStatuses,
} from '../../common/registration.ts';
import { addCustomer } from '../new-customers.ts';

/**
 * Takes registrations from their waiting state to a decision. The list shows each pending one
 * beside customers of the same name, so that a person can choose between a new customer and an
 * existing one. Approval locks the row and passes it to regApplySubmission, which settles the
 * customer first, because the contact and the custom fields need its id, and marks the
 * registration last, all on one transaction. Rejecting and restoring are single updates whose
 * WHERE clause also checks the current status. Only pending rows can be approved or rejected, and
 * only rejected ones can go back to pending.
 */
export interface RegistrationRow {
  id: number;
  company_id: number;
  portal_id: number;
  status: RegistrationStatus;
  answers: Record<string, string>;
  customer_id: number | null;
}

/**
 * Rows are sorted newest first, so the limit keeps the 500 latest. Namesakes are looked for among
 * these only.
 */
const mostListed = 500;

/**
 * Reads the rows first and then asks for the namesakes of all pending ones in a single query,
 * instead of one query for each row.
 */
export async function listRegistrations(companyId: number, { status, portal_id }: Record<string, string | undefined>) {
  // 'all' becomes null, which switches the filter off in SQL. A status that is missing or unknown
  // counts as 'pending', so "foo" lists what is waiting and not everything.
  const chosen = status === 'all' ? null : (registrationStatuses.find((each) => each === status) ?? 'pending');
  const { rows } = await database.query<RegistrationRow & { customer_name: string | null }>(
    `SELECT submission.*, customer_name
     FROM registration_submissions submission LEFT JOIN customers customer ON customer.id = customer_id
     WHERE submission.company_id = $1 AND ($2::text IS NULL OR status = $2) AND ($3::integer IS NULL OR portal_id = $3)
     ORDER BY submitted_at DESC, submission.id DESC LIMIT $4`,
    [companyId, chosen, readId(portal_id), mostListed],
  );
  // Rows that are decided need no suggestions, so their names are not looked up.
  const waiting = rows.filter((row) => row.status === 'pending');
  const matches = await findNamesakes(
    database,
    companyId,
    waiting.map((row) => regCustomerNameFrom(row.answers)),
  );
  // The shown name is made with the row's id, but the matches are fetched by the name made without
  // it. That is the string findNamesakes was asked for, and another one would miss the key of the
  // map. Rows without a match get an empty list, never undefined or false.
  return rows.map((row) => ({
    ...row,
    display_name: regCustomerNameFrom(row.answers, row.id),
    matches: (row.status === 'pending' && matches.get(regCustomerNameFrom(row.answers))) || [],
  }));
}

/** By name and never by e-mail: parents register all their children with one address. */
export async function regFindMatches(
  client: Runner,
  companyId: number,
  answers: Readonly<Record<string, string>>,
): Promise<ProbableCustomer[]> {
  // The same string serves as question and as key: the query returns each name as it was asked,
  // not as the customer's record spells it.
  const name = regCustomerNameFrom(answers);
  return (await findNamesakes(client, companyId, [name])).get(name) ?? [];
}

/** Five customers at most for each name. */
async function findNamesakes(
  client: Runner,
  companyId: number,
  names: readonly string[],
): Promise<Map<string, ProbableCustomer[]>> {
  // DISTINCT asks for a repeated name once, and LATERAL applies the limit to each name separately.
  // Capitals and outer spaces don't count, so " anna berg" finds "Anna Berg". Active customers
  // come before inactive ones, then the lowest id. An empty name finds nobody. The comparison is
  // written like the index customers_by_plain_name; another expression could not use it.
  const { rows } = await client.query<ProbableCustomer & { name: string }>(
    `SELECT name, customer.* FROM (SELECT DISTINCT unnest($2::text[]) AS name) asked CROSS JOIN LATERAL (
       SELECT id, customer_name, email, phone FROM customers
       WHERE company_id = $1 AND lower(btrim(customer_name)) = lower(btrim(name))
       ORDER BY is_active DESC, id LIMIT 5
     ) customer WHERE name <> ''`,
    [companyId, names],
  );
  const found = new Map<string, ProbableCustomer[]>();
  // Takes the asked name out of each row and adds the rest to that name's list, in the order the
  // rows arrive. A name without customers gets no entry, hence the fallbacks of the callers.
  for (const { name, ...customer } of rows) found.set(name, [...(found.get(name) ?? []), customer]);
  return found;
}

/**
 * What an approval answers: the customer who now stands for the registration, and 'approved' for a
 * new one or 'merged' for one already on file.
 */
export interface Reviewed {
  customer_id: number;
  customer_name: string;
  status: RegistrationStatus;
}

/**
 * An empty `mergeInto` asks for a new customer, an id for a merge into that one.
 */
export async function approveRegistration(author: Author, id: number, mergeInto: unknown): Promise<Reviewed> {
  const customerId = isEmptyField(mergeInto) ? null : readId(mergeInto);
  // Something was given but is no id. Without this check the null would pass for "new customer"
  // and create one nobody asked for.
  if (customerId === null && !isEmptyField(mergeInto)) throw badRequest('This customer does not exist any more.');
  return transaction(async (client) => {
    // The lock makes a second approval of the same registration wait until the first transaction
    // has ended. Two at once can't both find it pending and create two customers.
    const { rows } = await client.query<RegistrationRow>(
      'SELECT * FROM registration_submissions WHERE id = $1 AND company_id = $2 FOR UPDATE',
      [id, author.companyId],
    );
    if (!rows[0]) throw notFound('Registration not found');
    // Must come after the lock, since a status read earlier could be out of date by now.
    if (rows[0].status !== 'pending') throw badRequest('This registration has already been handled.');
    return regApplySubmission(client, author, rows[0], customerId);
  });
}

/** Called with the registration held. `mergeInto` is the customer who has registered once more, or null for a new one. */
export async function regApplySubmission(
  client: Transaction,
  author: Author,
  { id, company_id: companyId, answers }: RegistrationRow,
  mergeInto: number | null,
): Promise<Reviewed> {
  const name = regCustomerNameFrom(answers, id);
  // Both branches give back the stored customer row, so the steps below need not know whether it
  // is new or was filled up.
  const customer =
    mergeInto === null
      ? await addCustomer(client, author, name, columnsOf(answers))
      : await fillCustomer(client, author, mergeInto, name, answers);
  // Has to follow the customer's own insert or update, because the contact copies e-mail and phone
  // from the stored record.
  await addContact(client, companyId, customer.id, answers);
  await addFieldValues(client, companyId, customer.id, answers);
  const status = mergeInto === null ? 'approved' : 'merged';
  // The statement doesn't check the status again, but relies on the caller holding the row. With
  // `mergeInto` 7 the registration becomes 'merged' and points to customer 7; with null it becomes
  // 'approved' and points to the new one.
  await client.query(
    `UPDATE registration_submissions SET status = $2, customer_id = $3, reviewed_at = now(), reviewed_by = $4 WHERE id = $1`,
    [id, status, customer.id, author.userId],
  );
  const summary = `Registration of ${name} ${status === 'merged' ? 'added to a customer' : 'approved'}`;
  auditChange(client, companyId, author.actor, 'registration', id, 'update', summary);
  return { customer_id: customer.id, customer_name: String(customer.customer_name), status };
}

/**
 * These are both the keys looked up in the answers and column names put straight into the SQL of
 * fillCustomer, so only fixed names of real columns belong here. Their order decides the
 * placeholders there: first_name is $3, email $6 and notes $13.
 */
const customerColumns = [
  'first_name',
  'last_name',
  'company_name',
  'email',
  'phone',
  'address',
  'city',
  'state',
  'zip',
  'country',
  'notes',
];

/** Invoices leave for the customer's address: what is none, or several, is left to whoever reads the notes. */
function columnsOf(answers: RegistrationRow['answers']): Record<string, string | null> {
  // Each listed column gets a key, with null where there was no answer. Other answers, such as
  // contact_name and the custom fields, are left out.
  const columns = Object.fromEntries(customerColumns.map((column) => [column, answers[column] ?? null]));
  if (!columns.email || validateEmail(columns.email)) return columns;
  // An earlier note stays on top and the typed address follows on a line of its own. Without a
  // note, filter drops the gap and the address line stands alone.
  const notes = [columns.notes, `Email as it was typed: ${columns.email}`].filter(Boolean).join('\n');
  // Overwriting keys after a spread keeps their places, so Object.values still gives the values in
  // the order of customerColumns, which fillCustomer depends on.
  return { ...columns, email: null, notes };
}

/** What the company knows of somebody stays as it is. */
async function fillCustomer(
  client: Transaction,
  { companyId, actor }: Author,
  customerId: number,
  name: string,
  answers: RegistrationRow['answers'],
): Promise<PartyRow> {
  // A stored value wins unless it is null or blank, and only then the answer is taken. A phone of
  // "  " is replaced, a phone of "123" is kept. Values start at $3 because $1 and $2 are the
  // customer and the company.
  const { rows } = await client.query<PartyRow>(
    `UPDATE customers SET
       ${customerColumns.map((column, index) => `${column} = COALESCE(NULLIF(btrim(${column}), ''), $${index + 3})`).join(', ')}
     WHERE id = $1 AND company_id = $2 RETURNING *`,
    [customerId, companyId, ...Object.values(columnsOf(answers))],
  );
  const [customer] = rows;
  // No row came back: the customer is gone or belongs to another company. This happens before the
  // registration is marked, so it isn't tied to a customer that can't be found.
  if (!customer) throw badRequest('This customer does not exist any more.');
  const summary = `Customer updated: ${customer.customer_name}, from the registration of ${name}`;
  auditChange(client, companyId, actor, 'customer', customerId, 'update', summary);
  // Waits for the commit, so that nobody is told of a change that is not yet visible or is rolled
  // back after all.
  client.afterCommit(() => announceParty(customerKind, customer, 'updated'));
  return customer;
}

/** Whom to write to at a firm. The first contact of a customer has the address of the customer's own record. */
async function addContact(client: Transaction, companyId: number, customerId: number, answers: Record<string, string>) {
  // A contact with the customer's own name would only repeat the customer, as with a private
  // person who fills in both.
  if (!answers.contact_name || answers.contact_name === regCustomerNameFrom(answers)) return;
  // Inserts from a SELECT so that e-mail and phone come from the customer's row. If the customer
  // has a contact already, the SELECT yields nothing and no second primary contact arises.
  await client.query(
    `INSERT INTO customer_contacts (company_id, customer_id, contact_name, email, phone, is_primary)
     SELECT company_id, id, $3, email, phone, TRUE FROM customers
     WHERE company_id = $1 AND id = $2 AND NOT EXISTS (SELECT FROM customer_contacts WHERE customer_id = $2)`,
    [companyId, customerId, answers.contact_name],
  );
}

/**
 * Answers to custom fields have keys such as "cf_12", where 12 is the id of the field's
 * definition. As with the columns of the customer, only fields still without a value are filled.
 */
async function addFieldValues(
  client: Transaction,
  companyId: number,
  customerId: number,
  answers: Record<string, string>,
) {
  // A key without the prefix, or with something after it that is no id, yields an empty list,
  // which flatMap drops.
  const given = Object.entries(answers).flatMap(([key, value]) => {
    const definitionId = key.startsWith('cf_') ? readId(key.slice(3)) : null;
    return definitionId === null ? [] : [{ definitionId, value }];
  });
  if (given.length === 0) return;
  // Rows with an empty text are not fetched, so a field that was once cleared counts as missing
  // and takes the answer.
  const { rows } = await client.query<{ definition_id: number }>(
    `SELECT definition_id FROM custom_field_values
     WHERE company_id = $1 AND entity_type = 'customer' AND entity_id = $2 AND field_value <> ''`,
    [companyId, customerId],
  );
  const isFilled = (id: number) => rows.some((row) => row.definition_id === id);
  const missing = given.filter(({ definitionId }) => !isFilled(definitionId));
  await saveFieldValues(client, companyId, 'customer', customerId, missing);
}

/**
 * Check and change are one statement, so no separate lock is needed: of two simultaneous
 * decisions, the later one finds the row no longer pending.
 */
export async function rejectRegistration({ companyId, userId }: Author, id: number): Promise<void> {
  const { rowCount } = await database.query(
    `UPDATE registration_submissions SET status = 'rejected', reviewed_at = now(), reviewed_by = $3
     WHERE id = $1 AND company_id = $2 AND status = 'pending'`,
    [id, companyId, userId],
  );
  // Zero rows can mean an unknown id, another company's registration or one already decided; the
  // message covers them all.
  if (rowCount === 0) throw notFound('Registration not found or already handled');
}

/**
 * Approved and merged registrations stay as they are, since a customer has already come of them.
 * Time and reviewer are emptied, as a pending row has had no review.
 */
export async function restoreRegistration({ companyId }: Author, id: number): Promise<void> {
  const { rowCount } = await database.query(
    `UPDATE registration_submissions SET status = 'pending', reviewed_at = NULL, reviewed_by = NULL
     WHERE id = $1 AND company_id = $2 AND status = 'rejected'`,
    [id, companyId],
  );
  if (rowCount === 0) throw notFound('Only rejected registrations can be restored');
}

export async function countPending(companyId: number): Promise<number> {
  // count(*) is a bigint in PostgreSQL, and the cast makes it an ordinary integer. An aggregate
  // without GROUP BY gives one row even when nothing is pending, so the first row can be relied on
  // and holds 0 then.
  const { rows } = await database.query<{ count: number }>(
    `SELECT count(*)::integer AS count FROM registration_submissions WHERE company_id = $1 AND status = 'pending'`,
    [companyId],
  );
  return rows[0]!.count;
}
