import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { transaction } from '../../../frame/server/database.ts';
import { retryPending } from '../sharing/publishing.ts';
import { revokeSharesOf } from '../sharing/shares.ts';
import { loadPackRow } from './packs.ts';

/** With all that was made of it. Its links are taken back at once, or as soon as the sharing service can be reached. */
export async function deletePack({ companyId, actor }: Author, packId: number): Promise<void> {
  await transaction(async (client) => {
    const { name } = await loadPackRow(client, companyId, packId);
    await revokeSharesOf(client, packId);
    await client.query('DELETE FROM board_packs WHERE company_id = $1 AND id = $2', [companyId, packId]);
    auditChange(client, companyId, actor, 'board pack', packId, 'delete', `Board pack "${name}" deleted`);
    client.afterCommit(() => void retryPending(companyId));
  });
}
