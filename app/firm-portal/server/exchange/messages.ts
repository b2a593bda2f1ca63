// The one conversation between the firm and all people of a company. A message is read as soon as anybody of the other side has
// seen the thread.
import { limitRequests } from '../../../admin/server/attempts.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { longestMessage, type PortalMessage, type Side } from '../../common/firm-portal.ts';
import type { FirmCall } from '../firm-access.ts';
import { type ClientCall, formOf } from '../people/sessions.ts';
import { findSettings } from '../settings.ts';

/** Answers the thread as it was, so that its reader sees what is new. */
async function readThread(companyId: number, writtenBy: Side): Promise<{ success: true; messages: PortalMessage[] }> {
  // Rows with the same created_at follow their id, so the thread has the same order at each
  // reading.
  const { rows: messages } = await query<PortalMessage>(
    'SELECT * FROM firm_portal_messages WHERE company_id = $1 ORDER BY created_at, id',
    [companyId],
  );
  // Picked from the rows just read, not asked for anew: a message that arrives between the two
  // queries has not been shown to the reader and stays unread. The rows in messages keep their old
  // is_read.
  const unread = messages.filter((message) => message.sender_type === writtenBy && !message.is_read);
  if (unread.length > 0)
    await query('UPDATE firm_portal_messages SET is_read = TRUE WHERE id = ANY ($1)', [unread.map(({ id }) => id)]);
  return { success: true, messages };
}

async function countUnread(companyId: number, writtenBy: Side) {
  // PostgreSQL counts in bigint, which its usual Node driver hands over as a string; the cast
  // makes it a number.
  const { rows } = await query<{ count: number }>(
    `SELECT count(*)::integer AS count FROM firm_portal_messages
     WHERE company_id = $1 AND sender_type = $2 AND NOT is_read`,
    [companyId, writtenBy],
  );
  // An aggregate without GROUP BY gives one row even for an empty thread, so rows[0] is there and
  // the count is 0.
  return { success: true, unreadCount: rows[0]!.count };
}

interface NewMessage {
  side: Side;
  senderId: number | null;
  name: string;
  text: string;
}

/** `form` is what was sent, whose second arrival stores nothing. */
function storeMessage(companyId: number, form: unknown, { side, senderId, name, text }: NewMessage) {
  // Tested before saveOnce, so a text that is refused reaches neither the request key nor the
  // table. A text of exactly longestMessage passes.
  if (text.length > longestMessage) throw badRequest('This message is too long. Please send the text as a document.');
  return saveOnce(companyId, form, async (client) => {
    const { rows } = await client.query<PortalMessage>(
      `INSERT INTO firm_portal_messages (company_id, sender_type, sender_id, sender_name, message)
       VALUES ($1, $2, $3, $4, $5) RETURNING *`,
      [companyId, side, senderId, name, text],
    );
    return { success: true, message: rows[0]! };
  });
}

/**
 * Each side names the other as the writer: the firm marks what clients wrote, and its own messages
 * stay unread until a client opens the thread.
 */
export const readThreadOfFirm = ({ companyId }: FirmCall) => readThread(companyId, 'client');

export const countUnreadOfFirm = ({ companyId }: FirmCall) => countUnread(companyId, 'client');

export function sendFromFirm({ companyId, localUserId, user, body }: FirmCall) {
  const text = readText(fieldsOf(body).message);
  if (!text) throw badRequest('Company ID and message are required');
  const name = user.username || 'Accountant';
  return storeMessage(companyId, body, { side: 'accountant', senderId: localUserId, name, text });
}

export async function readThreadOfClient({ firmClient: { companyId } }: ClientCall) {
  // Only a stored false closes the thread; a company without saved settings has it open. The test
  // comes before readThread, so a refused client marks nothing as read.
  if ((await findSettings(companyId))?.show_messages === false)
    throw forbidden('Messaging is not enabled for this portal');
  return readThread(companyId, 'accountant');
}

export const countUnreadOfClient = ({ firmClient }: ClientCall) => countUnread(firmClient.companyId, 'accountant');

/** Both sides read the whole thread each time, so nobody may fill it without end. */
export async function sendFromClient(call: ClientCall) {
  const text = readText(fieldsOf(call.body).message);
  if (!text) throw badRequest('Message is required');
  const { companyId, userId, clientName, email } = call.firmClient;
  // Counted per person, after the test for an empty text and before the one for length: a blank
  // message costs nothing, one that is too long does.
  await limitRequests([{ key: `messages of client ${userId}`, most: 60 }]);
  const name = clientName || email;
  return storeMessage(companyId, formOf(call), { side: 'client', senderId: userId, name, text });
}
