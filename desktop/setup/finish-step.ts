// Step 4: shows what was set up, stores it and starts the application.

import { type Answer, type DatabaseConfig, startupTimeout } from '../bridge.ts';
import { hideError, showAlert } from './alerts.ts';
import { readConnection } from './connection-form.ts';
import { element, show, whileBusy } from './elements.ts';
import { messageOf, shell } from './shell-bridge.ts';
import { wizard } from './wizard.ts';

const launchAttempts = 5;

const locationNames: Record<string, string> = {
  local: 'This Computer',
  network: 'Network Server',
  cloud: 'Cloud Server',
  lan: 'Local Network (LAN)',
  remote: 'Remote (Tailscale)',
  both: 'LAN + Remote (Auto-Switch)',
};

export function updateSummary(config: DatabaseConfig): void {
  const isNew = wizard.installationType === 'new';
  const location = isNew ? wizard.databaseLocation : wizard.connectionMode;
  const rows: [string, string][] = [
    ['Installation Type:', isNew ? 'New Installation' : 'Connect to Existing'],
    ['Database Location:', locationNames[location ?? ''] ?? 'Unknown'],
    config.connectionMode === 'both' ? ['LAN Host:', config.lanHost] : ['Host:', config.host],
    ['Database:', config.database],
  ];
  if (config.connectionMode === 'both') {
    rows.push(['Connection Mode:', `LAN: ${config.lanHost} / Remote: ${config.remoteHost}`]);
  }
  element('summary').replaceChildren(...rows.flatMap(summaryRow));
}

function summaryRow([label, value]: [string, string]): HTMLElement[] {
  const term = document.createElement('dt');
  term.textContent = label;
  const description = document.createElement('dd');
  description.textContent = value;
  return [term, description];
}

/** The application starts only on settings that were stored. */
export async function finishSetup(): Promise<void> {
  hideError();
  await whileBusy('finishBtn', 'Starting…', async () => {
    try {
      const saved = await shell.saveDatabaseConfiguration(readConnection());
      if (!saved.success) {
        return showAlert('The settings could not be saved, so nothing was started. Please try again.', 'error');
      }
      const launched = await launch();
      if (launched.success) return;
      showAlert(`The application could not be started: ${launched.error}`, 'error');
      show('step4Back');
    } catch (error) {
      showAlert(`The application could not be started: ${messageOf(error)}`, 'error');
    }
  });
}

/** The first start creates all tables, which takes slow computers longer than one launch waits. */
async function launch(attempt = 1): Promise<Answer> {
  const launched = await shell.launchMainApp();
  return launched.error === startupTimeout && attempt < launchAttempts ? launch(attempt + 1) : launched;
}
