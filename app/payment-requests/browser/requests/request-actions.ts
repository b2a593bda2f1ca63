// What people decide on requests, one by one or several at once.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedRequest } from '../../common/requests.ts';
import { requestsChanged } from '../changes.ts';

export const requestsPath = '/api/tamrix/requests';

/** The desk and the number beside it follow. */
export async function tellRequestsChanged(): Promise<void> {
  await Promise.all([requestsChanged(), updateCount('tamrix')]);
}

/** `termsVersion` is that of the request as it was shown: nobody approves what they haven't seen. */
export async function updateRequestStatus(
  id: number,
  status: string,
  notes = '',
  termsVersion?: number,
): Promise<boolean> {
  await request('PATCH', `${requestsPath}/${id}/status`, { status, notes, terms_version: termsVersion });
  showNotice(`Request ${status}`, 'success');
  await tellRequestsChanged();
  return true;
}

/** Answers whether it was done. */
export async function changeStatuses(requests: readonly ListedRequest[], status: string): Promise<boolean> {
  if (requests.length === 0) return false;
  const verb = status === 'approved' ? 'Approve' : 'Reject';
  const message = `${verb} ${requests.length} selected request(s)?`;
  if (!(await confirmDialog({ title: `${verb} requests`, message, confirmText: verb }))) return false;
  const { updated } = await request('POST', `${requestsPath}/batch-status`, {
    request_ids: requests.map(({ id }) => id),
    terms_versions: Object.fromEntries(requests.map(({ id, terms_version }) => [id, terms_version])),
    status,
  });
  showNotice(`${updated} request(s) ${status}`, 'success');
  await tellRequestsChanged();
  return true;
}
