// The month that the tab shows. Every change answers the whole month anew, and the tab follows.

import { announcement } from '../../../frame/browser/announcement.ts';
import { navigateView } from '../../../frame/browser/main-app/navigation.ts';
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { CheckResult, CloseHistory, CloseState } from '../../common/month-end.ts';
import { closeCount } from './close-count.ts';

/** Another company has closed other months. */
export const shown: { key: string | null; month: CloseState | null; history: CloseHistory | null } = {
  ...{ key: null, month: null, history: null },
};

onCompanyChanged(() => Object.assign(shown, { key: null, month: null, history: null }));

const [monthChanged, onMonthChanged] = announcement();

export { onMonthChanged };

/** Takes over what the server has made of the month. */
export function showMonth(month: CloseState): void {
  shown.key = month.period.key;
  shown.month = month;
  closeCount.forget();
  void monthChanged();
}

export function noteHistory(history: CloseHistory): void {
  shown.history = history;
  closeCount.note(history.alert_count);
  void updateCount('cfo-center');
}

export async function changeTask(id: number, change: Record<string, unknown>): Promise<void> {
  try {
    showMonth(await request<CloseState>('PUT', `/api/cfo/close/tasks/${id}`, change));
  } catch (error) {
    const isOutdated = error instanceof RequestError && error.status === 409 && !error.body?.needs_note;
    // A colleague has locked the month meanwhile. A note that is being written stays on screen.
    if (isOutdated && change.note === undefined)
      void request<CloseState>('GET', `/api/cfo/close?period=${shown.key}`).then(showMonth, () => {});
    throw error;
  }
}

export function followLink({ view, action, place }: NonNullable<CheckResult['link']>): void {
  if (place) void showContent(view, undefined, place);
  else navigateView(null, view, action);
}
