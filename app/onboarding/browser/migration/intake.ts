// What the customer has said of the old books: typed, checked, and saved as soon as another step builds on it.
import { field } from '../../../frame/browser/form.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import type { MigrationJob } from '../../common/migration/answers.ts';
import { isSaved, wgState } from './state.ts';

/** Keeps what was typed and isn't saved yet: the panel is drawn anew at each change. */
export function wgCaptureIntake(): void {
  if (!field('wgCutoverDate')) return;
  wgState.job = {
    ...wgState.job,
    cutover_date: field('wgCutoverDate').value || null,
    history_depth: field('wgFullHistory').checked ? 'full' : 'standard',
    connected_systems: field('wgConnectedSystems').value,
    customer_notes: field('wgCustomerNotes').value,
  };
}

/** As it is sent. */
const intakeOf = (job: Partial<MigrationJob> | null) => ({
  platform: job?.platform,
  cutoverDate: job?.cutover_date,
  historyDepth: job?.history_depth === 'full' ? 'full' : 'standard',
  recordDetail: job?.record_detail,
  connectedSystems: job?.connected_systems ?? '',
  customerNotes: job?.customer_notes ?? '',
});

function missingAnswer({ platform, cutoverDate, historyDepth, recordDetail }: ReturnType<typeof intakeOf>) {
  if (!platform) return 'Pick where you are coming from';
  if (!cutoverDate)
    return historyDepth === 'full' ? 'Pick roughly when you started using QuickBooks' : 'Pick a migration date';
  return recordDetail ? null : 'Choose how invoices and bills should come across';
}

/** False where something is missing or was refused, which the user has been told. */
export async function keepIntake(): Promise<boolean> {
  wgCaptureIntake();
  const intake = intakeOf(wgState.job);
  if (isSaved() && JSON.stringify(intake) === JSON.stringify(intakeOf(wgState.savedJob))) return true;
  const missing = missingAnswer(intake);
  if (missing) {
    showNotice(missing, 'error');
    return false;
  }
  try {
    await request('POST', '/api/white-glove/job', intake);
    return true;
  } catch (error) {
    if (!isAborted(error)) showNotice((error as Error).message || 'Could not save', 'error');
    return false;
  }
}
