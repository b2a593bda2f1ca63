// Messages among the people of a company: to one of them, or to all.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, readId, readReference } from '../../../frame/server/routes.ts';
import { insertRow, requireOwn } from '../../../frame/server/rows.ts';
import type { AccountantMessage, MessageList } from '../../common/workspace.ts';
import { clientsOf, requireUser } from './clients.ts';

/** For the user, $1, alone, or for all of a company that is among the user's, $2. */
const isReceivedSql = '(to_user_id = $1 OR to_user_id IS NULL AND message.company_id = ANY ($2))';

/**
 * The filter knows 'sent' and 'unread'; any other value lists all that was received. unreadCount
 * is counted apart from the list, so that it covers messages beyond the newest 100 and doesn't
 * change with the filter.
 */
export async function listMessages(call: CompanyCall): Promise<MessageList> {
  // In the order that isReceivedSql expects, the user as $1 and the company ids as $2. A query
  // that uses the fragment must also call the table message.
  const readers = [requireUser(call), (await clientsOf(call)).map(({ id }) => id)];
  const { filter } = call.query;
  const { rows: messages } = await query<AccountantMessage>(
    `SELECT message.*, sender.username AS from_name, company.name AS company_name,
       left(COALESCE(message_text, ''), 100) AS preview
     FROM accountant_messages message
     JOIN users sender ON sender.id = from_user_id
     JOIN companies company ON company.id = message.company_id
     WHERE CASE WHEN $3 = 'sent' THEN from_user_id = $1 ELSE ${isReceivedSql} AND ($3 <> 'unread' OR NOT is_read) END
     ORDER BY sent_at DESC, message.id DESC LIMIT 100`,
    [...readers, filter || 'all'],
  );
  // A count without GROUP BY gives one row even if nothing matches, on which the lookup of
  // counts[0] below relies.
  const { rows: counts } = await query<{ unread: number }>(
    `SELECT count(*)::integer AS unread FROM accountant_messages message WHERE NOT is_read AND ${isReceivedSql}`,
    readers,
  );
  return { messages, unreadCount: counts[0]!.unread };
}

/**
 * User, text and company are settled before saveOnce is called. The checks of recipient and parent
 * then run on the same client as the insert, and a failure of either keeps the message from being
 * written.
 */
export async function sendMessage(call: CompanyCall): Promise<{ message: AccountantMessage }> {
  const userId = requireUser(call);
  const fields = fieldsOf(call.body);
  const message_text = readText(fields.message_text);
  if (!message_text) throw badRequest('Write a message first');
  const companyId = await companyToRead(call, fields.company_id);
  const [to_user_id, parent_message_id] = [readReference(fields.to_user_id), readReference(fields.parent_message_id)];
  return saveOnce(companyId, fields, async (client) => {
    // No recipient means everybody in the company, so there is no membership to check.
    if (to_user_id !== null) {
      const { rowCount } = await client.query('SELECT FROM company_users WHERE company_id = $1 AND user_id = $2', [
        companyId,
        to_user_id,
      ]);
      if (rowCount === 0) throw notFound('The recipient does not belong to this company');
    }
    // A reply can't be hung on a message of another company, which the recipient might not be able
    // to see.
    await requireOwn(client, companyId, { accountant_messages: [parent_message_id] });
    const columns = {
      from_user_id: userId,
      to_user_id,
      subject: readText(fields.subject),
      message_text,
      parent_message_id,
    };
    return { message: await insertRow<AccountantMessage>(client, 'accountant_messages', companyId, columns) };
  });
}

/** Those of the open company, and what the caller has received in another one. */
export async function markMessageRead(call: CompanyCall): Promise<{ success: true }> {
  // $1 and $2 belong to isReceivedSql, $3 and $4 to this statement. NOT is_read keeps the first
  // read_at when a message is marked again.
  await query(
    `UPDATE accountant_messages message SET is_read = TRUE, read_at = now()
     WHERE id = $3 AND NOT is_read AND (company_id = $4 OR ${isReceivedSql})`,
    [requireUser(call), (await clientsOf(call)).map(({ id }) => id), readId(call.params.id), call.companyId],
  );
  // The same answer comes when nothing was changed: the id is unknown, the message was read before
  // or it is out of the caller's reach.
  return { success: true };
}
