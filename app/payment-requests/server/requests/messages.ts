// What colleagues write to each other about a request.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { RequestMessage } from '../../common/requests.ts';
import { holdRequest } from './requests.ts';

export function addMessage(author: Author, requestId: number, body: unknown): Promise<RequestMessage> {
  const { companyId, userId, actor } = author;
  // Only a literal true makes a message internal, further down: the text 'true' or the number 1 is
  // stored as false.
  const { message, is_internal: isInternal } = fieldsOf(body);
  // The database takes every sign but this one.
  const text = typeof message === 'string' ? message.replaceAll('\0', '') : '';
  if (!text) throw badRequest('Message is required');
  return transaction(async (client) => {
    await holdRequest(client, companyId, requestId);
    // The sender's name is copied into the row: the actor's label if there is one, else the
    // username at this moment.
    const { rows } = await client.query<RequestMessage>(
      `INSERT INTO tamrix_messages (request_id, sender_user_id, sender_name, message, is_internal)
       VALUES ($1, $2, COALESCE($3, (SELECT username FROM users WHERE id = $2)), $4, $5) RETURNING *`,
      [requestId, userId, actor.label ?? null, text, isInternal === true],
    );
    // A message changes no column of the request itself, so its time of change is set here, in the
    // same transaction as the insert.
    await client.query('UPDATE tamrix_requests SET updated_at = now() WHERE id = $1', [requestId]);
    return rows[0]!;
  });
}
