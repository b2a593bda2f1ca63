// The switch for automatic problem reports. Until the user has answered the question about them it stands on, and
// nothing is sent.

import { branding, supportServiceUrl } from '../branding.ts';
import { draw, html } from '../draw.ts';
import { switchRow } from '../main-app/setting-row.ts';
import { readStored } from '../storage.ts';
import { disableAutoBugReport, enableAutoBugReport } from './error-capture.ts';
import { autoBugReporter } from './report-consent.ts';

/**
 * Reads the stored text and not `autoBugReporter.enabled`, because the two differ while nothing is
 * stored: null is not 'false', so the switch shows on, but null is not 'true' either, so `enabled`
 * is false and the hint can say that consent is still needed.
 */
export function showReportSettings(container: HTMLElement): void {
  draw(
    container,
    switchRow({
      id: 'autoBugReportToggle',
      title: html`<span id="bugReportLabel">Help improve ${branding().app.name}</span>`,
      hint: `Sends technical information when an error occurs, and nothing from your books. ${hint()}`,
      isOn: readStored('autoBugReportEnabled') !== 'false',
      onChange: storeChoice,
    }),
  );
}

function hint(): string {
  // Comes first, since without a support service the user's consent makes no difference.
  if (!supportServiceUrl()) return 'This installation has no support service, so nothing is sent.';
  return autoBugReporter.enabled ? '' : 'Nothing is sent before you have agreed.';
}

/**
 * Goes by the state the box has after the change, not by the stored one.
 */
function storeChoice(event: Event): void {
  if ((event.target as HTMLInputElement).checked) enableAutoBugReport();
  else disableAutoBugReport();
}
