// Which step of the panel is shown.
import { showNotice } from '../../../frame/browser/notice.ts';
import { keepIntake } from './intake.ts';
import { isSaved, jobChanged, panelChanged, wgState } from './state.ts';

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
  if (wgState.step === 0) {
    if (step > 0) await leaveIntake(step);
    return;
  }
  Object.assign(wgState, { step, guideList: null });
  await panelChanged();
  showTop();
}

/** What the other steps show, and the team gets, is what was said here last. */
export async function leaveIntake(step: number): Promise<void> {
  if (!(await keepIntake())) return;
  wgState.step = step;
  await jobChanged();
  showTop();
}

const showTop = () => document.getElementById('qbWhiteGlove')?.scrollIntoView({ behavior: 'smooth' });
