// The desk's figures and list, and one request with all that belongs to it.
import { readDate, readDecimal } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database, prepared, query, readSnapshot } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type {
  ListedRequest,
  RequestActivity,
  RequestApproval,
  RequestDetail,
  RequestMessage,
  RequestPage,
  RequestStats,
} from '../../common/requests.ts';
import { missingApprovals } from './approvals.ts';
import { listFiles } from './files.ts';
import { missingRequest } from './requests.ts';

/**
 * One grouped statement serves all the figures. A status that no request has is missing from its
 * rows, so both helpers fall back to 0.
 */
export async function readStats(companyId: number): Promise<RequestStats> {
  const { rows } = await query<{ status: string; count: number; amount: string }>(
    `SELECT status, count(*)::integer AS count, sum(amount) AS amount FROM tamrix_requests
     WHERE company_id = $1 GROUP BY status`,
    [companyId],
  );
  const countOf = (status: string) => rows.find((row) => row.status === status)?.count ?? 0;
  const amountOf = (status: string) => centsToNumber(toCents(rows.find((row) => row.status === status)?.amount) ?? 0);
  // total_count adds up every group, including statuses without a figure of their own, such as
  // 'cancelled'. It can therefore be more than the sum of the other counts.
  return {
    pending_count: countOf('pending'),
    awaiting_approval_count: countOf('awaiting_approval'),
    approved_count: countOf('approved'),
    rejected_count: countOf('rejected'),
    paid_count: countOf('paid'),
    needs_info_count: countOf('needs_info'),
    total_count: rows.reduce((sum, row) => sum + row.count, 0),
    pending_amount: amountOf('pending'),
    approved_amount: amountOf('approved'),
    paid_amount: amountOf('paid'),
  };
}

/**
 * Column names can't be passed as parameters, so they go into the statement as text. Only the
 * values of this table get there, never what was asked.
 */
const sortColumns: Record<string, string> = {
  date: 'created_at',
  amount: 'amount',
  status: 'status',
  priority: 'priority',
  title: 'title',
};

type Query = Record<string, string | undefined>;

export async function listRequests(companyId: number, asked: Query): Promise<RequestPage> {
  const { conditions, params } = readFilters(companyId, asked);
  // Object.hasOwn looks at the table's own keys alone. A plain lookup of 'constructor' would find
  // something inherited and put it into the statement.
  const column = Object.hasOwn(sortColumns, asked.sort_by ?? '') ? sortColumns[asked.sort_by!] : 'created_at';
  const direction = asked.sort_dir === 'asc' ? 'ASC' : 'DESC';
  // The id settles ties. Without it, requests of equal status or priority could change places
  // between two pages, and one could show twice or not at all.
  const order = `${column} ${direction}, id ${direction}`;
  // Missing, unreadable, negative and 0 all come out as 0 and so become 50. '20' stays 20, and
  // '500' is cut to 200.
  const limit = Math.min(readWhole(asked.limit) || 50, 200);
  const offset = readWhole(asked.offset);
  // The placeholders for limit and offset follow those of the filters: with 3 filter parameters
  // they are $4 and $5. They have to be appended in this order when the query runs.
  const place = [`$${params.length + 1}`, `$${params.length + 2}`];
  // A search reads every request, so it counts what it finds in the same go. Otherwise both have an index.
  const total = asked.search ? 'count(*) OVER ()::integer' : 'NULL::integer';
  // Uses the parameters of the filters alone, without limit and offset, so the number covers all
  // pages.
  const count = async () => {
    const counting = `SELECT count(*)::integer AS total FROM tamrix_requests WHERE ${conditions}`;
    return (await query<{ total: number }>(counting, params)).rows[0]!.total;
  };
  // The inner select cuts out the page first, so the joins and the two counts per request run for
  // at most 200 rows. Joins don't promise to keep an order, so it is sorted again outside. There
  // the names need a prefix, as the joined tables have an id too: 'amount DESC, id DESC' becomes
  // 'request.amount DESC, request.id DESC'.
  const [page, counted] = await Promise.all([
    query<ListedRequest & { total: number | null }>(
      `SELECT request.*, vendor_name, account_name,
         (SELECT count(*)::integer FROM tamrix_messages WHERE request_id = request.id) AS message_count,
         (SELECT count(*)::integer FROM tamrix_attachments WHERE request_id = request.id) AS attachment_count
       FROM (
         SELECT *, ${total} AS total FROM tamrix_requests WHERE ${conditions}
         ORDER BY ${order} LIMIT ${place[0]} OFFSET ${place[1]}
       ) request
         LEFT JOIN vendors vendor ON vendor.id = vendor_id
         LEFT JOIN accounts account ON account.id = request.account_id
       ORDER BY ${order.replace(/\b(?=created_at|amount|status|priority|title|id)/g, 'request.')}`,
      [...params, limit, offset],
    ),
    asked.search ? null : count(),
  ]);
  // A search has its total in each row, so a page beyond the last result has no row to read it
  // from. Only then is it counted separately; an empty first page means 0. The helper column is
  // taken out of the requests.
  return {
    requests: page.rows.map(({ total: _, ...request }) => request),
    total: counted ?? page.rows[0]?.total ?? (offset > 0 ? await count() : 0),
    limit,
    offset,
  };
}

/**
 * Reads leading digits, so '12abc' is 12, and gives 0 for anything unreadable or negative. The
 * upper bound is the largest integer PostgreSQL holds in four bytes.
 */
const readWhole = (text: string | undefined) =>
  Math.min(Math.max(Number.parseInt(text ?? '', 10) || 0, 0), 2_147_483_647);

/** Only what is asked for stands in the statement, so that each search finds its index. */
function readFilters(companyId: number, asked: Query): { conditions: string; params: unknown[] } {
  // The company is $1 and its condition is always there, whatever else is asked.
  const params: unknown[] = [companyId];
  const conditions = ['company_id = $1'];
  const add = (condition: (param: string) => string, value: unknown) => {
    // Only null, undefined and empty text mean that nothing was asked. A value of 0 is a filter
    // like any other.
    if (value === null || value === undefined || value === '') return;
    // push returns the new length, which is just the number of the placeholder: the first filter
    // after the company gets $2.
    conditions.push(condition(`$${params.push(value)}`));
  };
  add((param) => `status = ${param}`, asked.status === 'all' ? null : asked.status);
  add((param) => `priority = ${param}`, asked.priority);
  add((param) => `category = ${param}`, asked.category);
  // The signs with a meaning in LIKE are escaped, so a search for 50% becomes %50\%% and finds the
  // text '50%' and not every text with 50 in it.
  const pattern = asked.search && `%${asked.search.replace(/[\\%_]/g, '\\$&')}%`;
  const searched = ['title', 'description', 'request_number', 'submitted_by_name'];
  // Twice as fast, and the same for whatever has no letters beyond ASCII.
  const collation = /^[\x20-\x7e]*$/.test(asked.search ?? '') ? 'COLLATE "C"' : '';
  add((param) => `(${searched.map((column) => `${column} ${collation} ILIKE ${param}`).join(' OR ')})`, pattern);
  add((param) => `created_at >= ${param}`, startOf(readDate(asked.date_from)));
  // The bound is the start of the day after date_to and is itself excluded, so the whole of the
  // last day counts.
  add((param) => `created_at < ${param}`, startOf(readDate(asked.date_to), 1));
  add((param) => `amount >= ${param}`, readDecimal(asked.amount_min, { digits: 20, decimals: 4 }));
  add((param) => `amount <= ${param}`, readDecimal(asked.amount_max, { digits: 20, decimals: 4 }));
  return { conditions: conditions.join(' AND '), params };
}

/** Days begin where the server is, whatever the database takes for its own place. */
const startOf = (day: string | null, daysLater = 0) => day && new Date(`${addDays(day, daysLater)}T00:00:00`);

/**
 * All parts are read from one snapshot, so the messages, approvals and transfer fit the state of
 * the request shown with them. Each query has to go through this client for that.
 */
export function readRequest(companyId: number, id: number): Promise<RequestDetail> {
  return readSnapshot(async (client) => {
    const { rows } = await client.query<RequestDetail['request']>(
      `SELECT request.*, vendor_name, account_name FROM tamrix_requests request
         LEFT JOIN vendors vendor ON vendor.id = vendor_id
         LEFT JOIN accounts account ON account.id = account_id
       WHERE request.id = $1 AND request.company_id = $2`,
      [id, companyId],
    );
    const [request] = rows;
    // The queries below go by the request id alone. This check, which includes the company, has to
    // stay before them.
    if (!request) throw notFound(missingRequest);
    const { rows: messages } = await client.query<RequestMessage>(
      'SELECT * FROM tamrix_messages WHERE request_id = $1 ORDER BY id',
      [id],
    );
    const { rows: approvals } = await client.query<RequestApproval>(
      `SELECT approval.*, username AS approver_name FROM tamrix_request_approvals approval
         LEFT JOIN users approver ON approver.id = approver_user_id
       WHERE request_id = $1 ORDER BY approval.id`,
      [id],
    );
    // The newest 50 entries, latest first, while messages and approvals are complete and run from
    // the oldest.
    const { rows: activity } = await client.query<RequestActivity>(
      'SELECT * FROM tamrix_activity_log WHERE request_id = $1 ORDER BY id DESC LIMIT 50',
      [id],
    );
    // A request can have several transfers, and the latest one counts. The owner type is needed
    // besides the id, because transfers of other kinds of owners stand in the same table. Without
    // a transfer the result has null.
    const { rows: transfers } = await client.query<NonNullable<RequestDetail['transfer']>>(
      `SELECT id, status, amount, (payment->>'source_account_id')::integer AS source_account_id FROM bank_transfers WHERE owner_type = 'payment request' AND owner_id = $1
       ORDER BY id DESC LIMIT 1`,
      [id],
    );
    return {
      request,
      messages,
      attachments: await listFiles(client, id),
      approvals,
      activity,
      missing_approvals: await missingApprovals(client, request),
      transfer: transfers[0] ?? null,
    };
  });
}

/**
 * Requests of any status count here, so a category stays in the list as long as one request has
 * it.
 */
const categoriesStatement = prepared(
  `SELECT DISTINCT category FROM tamrix_requests WHERE company_id = $1 AND category IS NOT NULL ORDER BY category`,
);

export async function listCategories(companyId: number): Promise<string[]> {
  const { rows } = await database.query<{ category: string }>(categoriesStatement, [companyId]);
  return rows.map((row) => row.category);
}
