// What an accountant's installation reads without the accountant's page: whether it has access, and the company's basic lists.
import { textOrNull } from '../../../../frame/common/field-rules.ts';
import { database, query, type Runner, readSnapshot } from '../../../../frame/server/database.ts';
import { badRequest, forbidden, Refusal } from '../../../../frame/server/refusal.ts';
import { type Call, type Route, readId } from '../../../../frame/server/routes.ts';
import { maskTaxNumber } from '../../../../parties/server/tax-numbers.ts';
import { credentialHeader } from '../../remote-callers.ts';
import { digestOf } from '../identity.ts';

/**
 * Public, because the caller is another installation without a session here. So both handlers must
 * check its credential themselves before they answer anything about the company.
 */
export const remoteDataRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/accountant-access/remote-data/:dataType',
    access: 'public',
    failure: 'Failed to fetch data',
    handle: readData,
  },
  {
    method: 'POST',
    path: '/api/accountant-access/verify-remote',
    access: 'public',
    failure: 'Verification failed',
    handle: verify,
  },
];

type Reader = (client: Runner, companyId: number) => Promise<unknown>;

const rowsOf = (statement: string): Reader => {
  return async (client, companyId) => (await client.query<object>(statement, [companyId])).rows.map(maskTaxNumber);
};

/**
 * The name from the URL only picks an entry and never becomes part of a statement. A Map has no
 * inherited keys, so "constructor" finds nothing, like other unknown names.
 */
const dataSets = new Map<string, Reader>([
  ['dashboard', getClientDashboardData],
  ['accounts', rowsOf('SELECT * FROM accounts WHERE company_id = $1 ORDER BY account_number, id')],
  ['customers', rowsOf('SELECT * FROM customers WHERE company_id = $1 ORDER BY customer_name, id')],
  ['vendors', rowsOf('SELECT * FROM vendors WHERE company_id = $1 ORDER BY vendor_name, id')],
  [
    'transactions',
    rowsOf(
      `SELECT entry.*, creator.username AS created_by_name
       FROM transactions entry LEFT JOIN users creator ON creator.id = entry.created_by
       WHERE entry.company_id = $1 ORDER BY entry.transaction_date DESC, entry.id DESC LIMIT 500`,
    ),
  ],
]);

async function readData({ headers, query: asked, params }: Call): Promise<object> {
  const credential = headers[credentialHeader];
  if (!credential)
    throw new Refusal(401, "The credential of the accountant's installation is required.", { errorType: 'credential' });
  const companyId = readId(asked.companyId);
  // A row comes back only while all of it holds at once: the invitation accepted, the connection
  // active and not past its end, the company active. An access_expires_at of null means no end.
  // The credential is compared by its digest, so the value sent is never looked up as it is.
  const { rows } = await query<{ access_level: string }>(
    `SELECT invitation.access_level FROM accountant_connections connection
     JOIN accountant_invitations invitation ON invitation.id = connection.invitation_id
       AND invitation.status = 'accepted' AND COALESCE(invitation.grant_kind, 'accountant') = 'accountant'
     JOIN companies company ON company.id = invitation.company_id AND company.is_active
     WHERE connection.accountant_credential = $1 AND connection.is_active AND invitation.company_id = $2
       AND (connection.access_expires_at IS NULL OR connection.access_expires_at > now())`,
    [digestOf(credential), companyId],
  );
  // Comes before the check of the data type, so that a caller without access gets the same refusal
  // whatever was asked for. A null company matches no row in SQL anyway; testing it here also
  // narrows the type for the read below.
  if (!rows[0] || companyId === null) throw forbidden('No access to this company');
  const read = dataSets.get(params.dataType ?? '');
  if (!read) throw badRequest('Unknown data type');
  const accessLevel = rows[0].access_level;
  // A reader must put its statements to the client it is given; through the shared query they
  // would fall outside the snapshot.
  const data = await readSnapshot((client) => read(client, companyId));
  return { data, accessLevel, readOnly: accessLevel === 'read_only' };
}

/** In one state of the books, so that the balances are those of the entries. */
async function getClientDashboardData(client: Runner, companyId: number): Promise<object> {
  // The sum arrives as text and becomes a number below: accounts of one type with 100.50 and 49.50
  // give "150.00", then 150. A type without accounts has no key in the answer.
  const balances = await client.query<{ account_type: string; balance: string }>(
    'SELECT account_type, sum(balance) AS balance FROM accounts WHERE company_id = $1 GROUP BY account_type',
    [companyId],
  );
  const latest = await client.query(
    'SELECT * FROM transactions WHERE company_id = $1 ORDER BY transaction_date DESC, id DESC LIMIT 10',
    [companyId],
  );
  // The casts matter, since count is a bigint, which the driver hands over as text. The outer
  // SELECT has no table and so gives one row even for a company without customers, which the
  // assertions below rely on.
  const counts = await client.query<{ customers: number; vendors: number }>(
    `SELECT (SELECT count(*)::integer FROM customers WHERE company_id = $1) AS customers,
       (SELECT count(*)::integer FROM vendors WHERE company_id = $1) AS vendors`,
    [companyId],
  );
  return {
    balances: Object.fromEntries(balances.rows.map((row) => [row.account_type, Number(row.balance)])),
    recentTransactions: latest.rows,
    customerCount: counts.rows[0]!.customers,
    vendorCount: counts.rows[0]!.vendors,
  };
}

async function verify({ body }: Call): Promise<object> {
  const credential = textOrNull(body.accountantCredential);
  const companyId = readId(body.companyId);
  if (!credential || companyId === null) throw badRequest('Missing required parameters');
  // An accepted invitation without a connection passes here, unlike in readData: the LEFT JOIN
  // leaves is_active null, which IS NOT FALSE lets through, and connectionId is null. The first
  // end that is set counts, the connection's before the invitation's; with neither, access has no
  // end.
  const { rows } = await database.query(
    `SELECT invitation.access_level AS "accessLevel", invitation.company_name AS "companyName",
       invitation.accepted_at AS "grantedAt", connection.id AS "connectionId"
     FROM accountant_invitations invitation
     LEFT JOIN accountant_connections connection ON connection.invitation_id = invitation.id
     WHERE invitation.company_id = $1 AND invitation.status = 'accepted' AND invitation.accepted_by_credential = $2
       AND COALESCE(invitation.grant_kind, 'accountant') = 'accountant' AND connection.is_active IS NOT FALSE
       AND COALESCE(connection.access_expires_at, invitation.access_expires_at, 'infinity') > now()
     LIMIT 1`,
    [companyId, digestOf(credential)],
  );
  if (!rows[0]) throw forbidden('No valid access found for this accountant', { verified: false });
  return { verified: true, ...(rows[0] as object) };
}
