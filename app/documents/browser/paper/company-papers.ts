// Who may change how a company's documents look.
import { isManager } from '../../../frame/browser/state.ts';

/** Everybody sees these settings; administrators and managers change them. */
export function lockUnlessManager(container: HTMLElement): void {
  for (const field of container.querySelectorAll<HTMLInputElement>('input, select, textarea, button'))
    field.disabled = !isManager();
}
