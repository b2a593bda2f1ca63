// The wizard that leads from a fresh installation to a database that works.

import { draw } from '../../app/frame/browser/draw.ts';
import { icon } from '../../app/frame/browser/icons.ts';
import { hideError } from './alerts.ts';
import { fillConnection } from './connection-form.ts';
import { prepareConnectionStep, startConnectionStep } from './connection-step.ts';
import { element, show } from './elements.ts';
import { finishSetup } from './finish-step.ts';
import { enterPostgresCheck, startPostgresCheck } from './postgres-check.ts';
import { shell } from './shell-bridge.ts';
import { isLocalDatabase, markChoice, onChoice, type Step, showStep, wizard } from './wizard.ts';

function goToStep(step: Step): void {
  hideError();
  if (step === 2) prepareLocationStep();
  if (step === 3 && wizard.currentStep === 2 && isLocalDatabase()) {
    enterPostgresCheck();
    return;
  }
  showStep(step);
  if (step === 3) prepareConnectionStep();
}

function prepareLocationStep(): void {
  const isNew = wizard.installationType === 'new';
  element('step2Title').textContent = isNew
    ? 'Where will your database be hosted?'
    : 'How will you connect to the database?';
  element('step2Desc').textContent = isNew
    ? 'Choose where to create your new database.'
    : 'Choose your connection method. For laptops or mobile devices that move between locations, select "Both".';
  show('newInstallOptions', isNew);
  show('existingInstallOptions', !isNew);
  element<HTMLButtonElement>('step2Next').disabled = true;
}

function selectInstallationType(value: string): void {
  wizard.installationType = value as typeof wizard.installationType;
  element<HTMLButtonElement>('step1Next').disabled = false;
}

function selectLocation(value: string): void {
  wizard.databaseLocation = value as typeof wizard.databaseLocation;
  wizard.connectionMode = null;
  element<HTMLInputElement>('dbHost').value = value === 'local' ? 'localhost' : '';
  element<HTMLButtonElement>('step2Next').disabled = false;
}

function selectConnectionMode(value: string): void {
  wizard.connectionMode = value as typeof wizard.connectionMode;
  wizard.databaseLocation = null;
  element<HTMLButtonElement>('step2Next').disabled = false;
}

/** Somebody who changes the database begins with the details of the present one. */
async function resumeSetup(): Promise<void> {
  const config = await shell.getDatabaseConfiguration();
  if (!config) return;
  const { installationType, databaseLocation, connectionMode } = config;
  wizard.installationType = installationType === 'new' ? 'new' : 'existing';
  wizard.databaseLocation = databaseLocation as typeof wizard.databaseLocation;
  wizard.connectionMode = connectionMode === 'single' ? null : connectionMode;
  markChoice(element('installationTypes'), wizard.installationType);
  element<HTMLButtonElement>('step1Next').disabled = false;
  fillConnection(config);
  goToStep(3);
}

/** What was found by itself turned out to be no use: from here on the user decides. */
function returnToConnection(): void {
  wizard.savedAppCredentials = null;
  goToStep(3);
}

async function applyBranding(): Promise<void> {
  try {
    const { name } = (await shell.getBranding()).app;
    if (!name) return;
    document.title = `${name} - Database Setup`;
    for (const place of document.querySelectorAll('#brandName, .brand-name')) place.textContent = name;
  } catch {
    console.log('Branding not available, using defaults');
  }
}

function onClick(id: string, work: () => unknown): void {
  element(id).addEventListener('click', work);
}

onChoice('installationTypes', selectInstallationType);
onChoice('newInstallOptions', selectLocation);
onChoice('existingInstallOptions', selectConnectionMode);
onClick('step1Next', () => goToStep(2));
onClick('step2Back', () => goToStep(1));
onClick('step2Next', () => goToStep(3));
onClick('step2halfBack', () => goToStep(2));
onClick('step2halfNext', () => goToStep(3));
onClick('step3Back', () => goToStep(2));
onClick('step4Back', returnToConnection);
onClick('finishBtn', finishSetup);
draw(element('connectedMark'), icon('done'));
startPostgresCheck(() => goToStep(3));
startConnectionStep(() => goToStep(4));
showStep(1);
void applyBranding();
void resumeSetup();
