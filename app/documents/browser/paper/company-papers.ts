// Who may change how a company's documents look.
import { state } from '../../../frame/browser/state.ts';

/** Everybody sees these settings; administrators and managers change them. */
export function lockUnlessManager(container: HTMLElement): void {
  const isManager = ['admin', 'manager'].includes(state.role ?? 'admin');
  for (const field of container.querySelectorAll<HTMLInputElement>('input, select, textarea, button'))
    field.disabled = !isManager;
}
