// Whether a plan was accepted, in the settings block of the setup.
import { draw, html } from '../../../frame/browser/draw.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { acceptedPlan, isForOtherBooks } from './accepted-plan.ts';

export function loadSetupWizardPage(): void {
  const status = document.getElementById('savedPlanStatus');
  const view = document.getElementById('viewSavedPlanBtn') as HTMLButtonElement | null;
  // The wizard calls this after a plan was accepted, wherever it was opened. Without the settings
  // block on the page there is nothing to update.
  if (!status || !view) return;
  try {
    const accepted = acceptedPlan();
    view.disabled = accepted === null;
    const [title, text] = accepted
      ? [
          'Plan Accepted',
          `Saved on ${formatDateDisplay(localDateStr(new Date(accepted.acceptedAt)))}${isForOtherBooks(accepted) ? ` for ${accepted.companyName}` : ''}`,
        ]
      : ['No plan saved yet', 'Run the wizard to create one'];
    draw(status, html`<strong>${title}</strong><p>${text}</p>`);
  } catch {
    // A stored plan that can't be read counts as none: acceptedPlan throws for it, and the button
    // must not offer to open it.
    view.disabled = true;
    draw(status, html`<strong>No plan saved yet</strong>`);
  }
}
