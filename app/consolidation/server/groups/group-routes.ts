/*
 * Serves consolidation groups and their members: listing, reading, creating, changing and
 * deleting. Handlers for an existing group pass through ownGroup, which settles that the group
 * belongs to the caller, so later statements can go by the group's id alone. Bodies are turned
 * into columns by the readers in groups.ts before anything is written. Creating a group puts the
 * group, its parent as a member, the further members and the call to the listeners on one
 * transaction client.
 */
import { fieldsOf, isEmptyField, textOrNull } from '../../../frame/common/field-rules.ts';
import { requireLocalPerson } from '../../../frame/server/access/guards.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { created, pathId, type Route, readId, type SignedInCall } from '../../../frame/server/routes.ts';
import type { Columns } from '../../../frame/server/rows.ts';
import type { ConsolidationGroup, GroupMember } from '../../common/groups.ts';
import {
  _getOwnedGroupOrFail,
  putMembers,
  readGroupColumns,
  readGroups,
  readMember,
  readShare,
  replaceMembers,
  requireOwnCompanies,
  tellOfGroup,
} from './groups.ts';

const path = '/api/consolidation-groups';

/** The group that the path names, if it is the caller's. */
async function ownGroup(call: SignedInCall): Promise<ConsolidationGroup> {
  // Comes first, so that a caller who is refused here costs no query.
  requireLocalPerson(call);
  return _getOwnedGroupOrFail(pathId(call, 'Group not found'), call.user.id);
}

export const groupRoutes: Route[] = [
  {
    method: 'GET',
    path,
    access: 'signedIn',
    failure: 'Failed to list consolidation groups',
    handle: (call) => {
      requireLocalPerson(call);
      return readGroups(call.user.id);
    },
  },
  {
    method: 'GET',
    path: `${path}/:id`,
    access: 'signedIn',
    failure: 'Failed to fetch consolidation group',
    // ownGroup decides whether the group may be seen; readGroups then reads it again with its
    // members and company names. The id narrows that list to one, hence the first entry.
    handle: async (call) => (await readGroups(call.user.id, (await ownGroup(call)).id))[0],
  },
  {
    method: 'POST',
    path,
    access: 'signedIn',
    failure: 'Failed to create consolidation group',
    handle: async (call) => created(await createGroup(call)),
  },
  {
    method: 'PUT',
    path: `${path}/:id`,
    access: 'signedIn',
    failure: 'Failed to update consolidation group',
    handle: async (call) => {
      const group = await ownGroup(call);
      const fields = fieldsOf(call.body);
      // Read before the transaction opens, so a bad field is refused with nothing begun.
      const columns = readGroupColumns(fields);
      return transaction(async (client) => {
        // $1 is the group's id, so the columns count from $2: a name and a currency give ", name =
        // $2, reporting_currency = $3". The column names are those that readGroupColumns sets, not
        // keys of the body, because they become part of the SQL text. With no columns only
        // updated_at changes.
        const names = Object.keys(columns).map((name, index) => `, ${name} = $${index + 2}`);
        const { rows } = await client.query<ConsolidationGroup>(
          `UPDATE consolidation_groups SET updated_at = now() ${names.join('')} WHERE id = $1 RETURNING *`,
          [group.id, ...Object.values(columns)],
        );
        // A list that is absent or null leaves the members as they are. A refusal in here takes
        // the update above back with it.
        if (!isEmptyField(fields.members)) await replaceMembers(client, call, group, fields.members);
        return rows[0];
      });
    },
  },
  {
    method: 'DELETE',
    path: `${path}/:id`,
    access: 'signedIn',
    failure: 'Failed to delete consolidation group',
    handle: async (call) => {
      await database.query('DELETE FROM consolidation_groups WHERE id = $1', [(await ownGroup(call)).id]);
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: `${path}/:id/members`,
    access: 'signedIn',
    failure: 'Failed to add group member',
    handle: async (call) => {
      requireLocalPerson(call);
      const member = readMember(fieldsOf(call.body));
      const group = await ownGroup(call);
      // Owning the group says nothing about the company, so that is checked on its own.
      await requireOwnCompanies(call, [member.company_id]);
      // Posting a company that is in the group already overwrites its figures: a share left out
      // becomes 100 and a date left out becomes null, unlike the PUT below, which keeps them.
      return created((await putMembers(database, group.id, [member]))[0]);
    },
  },
  {
    method: 'PUT',
    path: `${path}/:id/members/:memberId`,
    access: 'signedIn',
    failure: 'Failed to update group member',
    handle: async (call) => {
      const group = await ownGroup(call);
      const { ownership_pct, acquired_date } = readShare(fieldsOf(call.body));
      // A field left out arrives as null and COALESCE keeps the stored value: a body with only
      // ownership_pct 60 changes the share and not the date. For the same reason null cannot clear
      // a date. The group's id in the WHERE makes a member of another group count as not found.
      const { rows } = await database.query<GroupMember>(
        `UPDATE consolidation_group_members
         SET ownership_pct = COALESCE($3, ownership_pct), acquired_date = COALESCE($4, acquired_date)
         WHERE id = $2 AND group_id = $1 RETURNING *`,
        [group.id, pathId(call, 'Member not found', 'memberId'), ownership_pct, acquired_date],
      );
      if (!rows[0]) throw notFound('Member not found');
      return rows[0];
    },
  },
  {
    method: 'DELETE',
    path: `${path}/:id/members/:memberId`,
    access: 'signedIn',
    failure: 'Failed to remove group member',
    handle: async (call) => {
      const group = await ownGroup(call);
      const memberId = pathId(call, 'Member not found', 'memberId');
      const { rows } = await database.query<GroupMember>(
        'SELECT * FROM consolidation_group_members WHERE id = $1 AND group_id = $2',
        [memberId, group.id],
      );
      if (!rows[0]) throw notFound('Member not found');
      // The row is read first because only its company_id tells whether this member is the parent,
      // which has to stay as long as the group exists.
      if (rows[0].company_id === group.parent_company_id)
        throw badRequest('Cannot remove the parent entity. Delete the group instead.');
      await database.query('DELETE FROM consolidation_group_members WHERE id = $1', [memberId]);
      return { success: true };
    },
  },
];

/** The parent is a member from the start. */
async function createGroup(call: SignedInCall): Promise<ConsolidationGroup> {
  requireLocalPerson(call);
  const fields = fieldsOf(call.body);
  const parentId = readId(fields.parent_company_id);
  if (parentId === null) throw badRequest('Please choose the parent company');
  await requireOwnCompanies(call, [parentId]);
  // Parent and owner come from the checked id and the signed-in user. A group_type is cut to 50
  // characters, and without one the group is 'standard'.
  const columns: Columns = {
    ...readGroupColumns(fields),
    parent_company_id: parentId,
    owner_user_id: call.user.id,
    group_type: textOrNull(fields.group_type)?.slice(0, 50) ?? 'standard',
  };
  // readGroupColumns takes a missing name to mean "leave it as it is", which suits an update; a
  // new group needs one, so it is asked for here.
  if (!columns.name) throw badRequest('Please enter a name for the group');
  const { id } = await saveOnce(parentId, call.body, async (client) => {
    const names = Object.keys(columns);
    const { rows } = await client.query<{ id: number }>(
      `INSERT INTO consolidation_groups (${names.join(', ')}) VALUES (${names.map((_, index) => `$${index + 1}`).join(', ')})
       RETURNING id`,
      Object.values(columns),
    );
    const group = { id: rows[0]!.id, parent_company_id: parentId };
    // The null share becomes 100 in putMembers. If the body's list names the parent too,
    // replaceMembers overwrites these figures with the given ones.
    await putMembers(client, group.id, [{ company_id: parentId, ownership_pct: null, acquired_date: null }]);
    if (!isEmptyField(fields.members)) await replaceMembers(client, call, group, fields.members);
    // Comes last, so that listeners find the members in place. One that throws stops the creation.
    await tellOfGroup(client, { parent_company_id: parentId, group_type: String(columns.group_type) });
    return { id: group.id };
  });
  // Read only after saveOnce is done, since readGroups queries the database outside the
  // transaction's client.
  return (await readGroups(call.user.id, id))[0]!;
}
