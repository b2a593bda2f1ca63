// Tells once in each window and company that the review after an update has found something to repair.
import { drawInto, html } from '../../frame/browser/draw.ts';
import { closeNotice, showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { onCompanyChanged, state } from '../../frame/browser/state.ts';
import { showContent } from '../../frame/browser/view.ts';

let isStarted = false;
let checkedCompanyId: number | null = null;

export function startReviewNotice(): void {
  if (!isStarted) onCompanyChanged(() => void checkNotice());
  isStarted = true;
  void checkNotice();
}

export function openReviewRepair(): Promise<void> {
  return showContent('settings', 'review-repair');
}

/** Never stands in the way: a check that fails shows nothing. */
async function checkNotice(): Promise<void> {
  const { companyId } = state;
  if (companyId === null || companyId === checkedCompanyId) return;
  checkedCompanyId = companyId;
  if (wasChecked(`rrNoticeChecked:${companyId}`)) return;
  const answer = await request<{ show: boolean }>('GET', '/api/review-repair/notice').catch(() => null);
  if (answer?.show && state.companyId === companyId) tell();
}

/** Remembers it as well. Without a storage the check is made once more. */
function wasChecked(key: string): boolean {
  try {
    if (sessionStorage.getItem(key)) return true;
    sessionStorage.setItem(key, '1');
  } catch {}
  return false;
}

function tell(): void {
  const text = 'We found entries affected by issues fixed in this update.';
  const notice = showNotice(text, 'info', 'Review and Repair', 0);
  const open = () => {
    closeNotice(notice);
    return openReviewRepair();
  };
  drawInto(
    notice.querySelector('.notice-text > span')!,
    html` <button type="button" class="btn-link" @click=${open}>Review them</button>`,
  );
}
