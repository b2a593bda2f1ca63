// Which step of the panel is shown.
import { field } from '../../../frame/browser/form.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isSaved, panelChanged, wgState } from './state.ts';

export const WG_STEPS = ['Your books', 'Files', 'Access', 'Hand over'] as const;

/** Where somebody goes on who comes back. */
export function wgResumeStep(): number {
  if (!isSaved()) return 0;
  const { missingImport, missingBaseline, access } = wgState;
  if (missingImport.length + missingBaseline.length > 0) return 1;
  return access.active ? 3 : 2;
}

export async function wgGoStep(step: number): Promise<void> {
  if (step > 0 && !isSaved()) {
    showNotice('Answer the questions on this step first', 'error');
    return;
  }
  if (wgState.step === 0) wgCaptureIntake();
  Object.assign(wgState, { step, guideList: null });
  await panelChanged();
  document.getElementById('qbWhiteGlove')?.scrollIntoView({ behavior: 'smooth' });
}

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
