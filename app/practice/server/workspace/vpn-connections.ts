// How an accountant reaches the networks of clients. Passwords and configurations, which hold keys, are stored encrypted.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { query } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, readId } from '../../../frame/server/routes.ts';
import { requireUser } from './clients.ts';
import { insertOwn, updateOwn } from './own-rows.ts';

export const missingConnection = 'VPN connection not found or access denied';

/**
 * Just the columns that matter here: the two optional ones are the encrypted values that
 * withoutSecrets takes out.
 */
interface ConnectionRow {
  id: number;
  vpn_password_encrypted?: string | null;
  vpn_config?: string | null;
}

export async function listConnections(call: CompanyCall) {
  // Columns are listed one by one so that the encrypted ones never leave the database; a star
  // would bring them along. The left join keeps connections that belong to no client.
  const { rows: connections } = await query(
    `SELECT connection.id, connection_name, vpn_type, vpn_server, vpn_port, vpn_username, status, last_connected, notes,
       connection.created_at, company.name AS company_name
     FROM vpn_connections connection LEFT JOIN companies company ON company.id = company_id
     WHERE user_id = $1 ORDER BY connection_name, connection.id`,
    [requireUser(call)],
  );
  return { connections };
}

export async function createConnection(call: CompanyCall): Promise<{ connection: object }> {
  const userId = requireUser(call);
  const fields = fieldsOf(call.body);
  const columns = await readConnection(call, fields);
  if (!columns.connection_name || !columns.vpn_server) throw badRequest('Connection name and VPN server are required');
  // Spread after the columns, so these replace the nulls there. A body with neither type nor port
  // is saved as OpenVPN on 1194; the port falls back to 1194 whatever type is given.
  const usual = { vpn_type: columns.vpn_type ?? 'OpenVPN', vpn_port: columns.vpn_port ?? 1194 };
  // Secrets are removed inside the callback, so what it gives back to saveOnce is already without
  // them.
  return saveOnce(call.companyId, fields, async (client) => ({
    connection: withoutSecrets(await insertOwn(client, 'vpn_connections', userId, { ...columns, ...usual })),
  }));
}

export async function changeConnection(call: CompanyCall, id: number): Promise<{ connection: object }> {
  // The required fields and the defaults belong to creating only. What the body leaves out reaches
  // updateOwn as null.
  const columns = await readConnection(call, fieldsOf(call.body));
  return {
    connection: withoutSecrets(await updateOwn('vpn_connections', requireUser(call), id, columns, missingConnection)),
  };
}

async function readConnection(call: CompanyCall, fields: Record<string, unknown>) {
  // Empty text and anything that isn't text become null instead of an encrypted blank, so null
  // means that no secret was entered.
  const secret = (value: unknown) => (typeof value === 'string' && value !== '' ? encrypt(value) : null);
  return {
    company_id: isEmptyField(fields.company_id) ? null : await companyToRead(call, fields.company_id),
    connection_name: readText(fields.connection_name),
    vpn_type: readText(fields.vpn_type),
    vpn_server: readText(fields.vpn_server),
    vpn_port: readId(fields.vpn_port),
    vpn_username: readText(fields.vpn_username),
    vpn_password_encrypted: secret(fields.vpn_password),
    vpn_config: secret(fields.vpn_config),
    notes: readText(fields.notes),
  };
}

/**
 * Copies the row without the two columns and lets everything else through. A further secret column
 * would have to be named here too, since the inserted or updated row reaches the answer through
 * this function.
 */
const withoutSecrets = ({ vpn_password_encrypted: _password, vpn_config: _config, ...connection }: ConnectionRow) =>
  connection;
