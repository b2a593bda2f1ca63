// Step 3: creates the database on this computer at one click, or takes the details of one that exists.

import { draw, html } from '../../app/frame/browser/draw.ts';
import { type IconName, icon } from '../../app/frame/browser/icons.ts';
import { type Answer, wrongPostgresPassword } from '../bridge.ts';
import { generateSecurePassword } from '../passwords.ts';
import { hideError, showAlert } from './alerts.ts';
import { fillSingleForm, findMistake, readConnection, readSingleForm } from './connection-form.ts';
import { drawNote, element, fieldValue, show, whileBusy } from './elements.ts';
import { updateSummary } from './finish-step.ts';
import { messageOf, shell } from './shell-bridge.ts';
import { currentVisit, isLocalDatabase, later, wizard } from './wizard.ts';

interface Guidance {
  description: string;
  help: string[];
  hostHint: string;
  passwordHint: string;
}

const joining: Guidance = {
  description: 'Enter the details of the database that you are joining.',
  help: [
    'Ask whoever set it up for the address, the database name, the user and the password.',
    'Everybody who joins uses the same database user and password.',
  ],
  hostHint: 'IP address or name of the computer that holds the database',
  passwordHint: 'The password that was set on the database server',
};

const guidance: Record<string, Guidance> = {
  local: {
    description: 'Create the database on this computer, or enter the details of one that exists.',
    help: [],
    hostHint: 'IP address or hostname where PostgreSQL is running',
    passwordHint: 'Filled in for you when the database is created automatically',
  },
  network: {
    description: "Enter the details of the database on your office's server.",
    help: [
      'Install PostgreSQL on the server and create an empty database and a user for it.',
      'Let PostgreSQL accept connections from your local network, on port 5432.',
      'Enter the address of the server below, such as 192.168.1.10.',
    ],
    hostHint: 'IP address or name of the server',
    passwordHint: 'Password of the database user',
  },
  cloud: {
    description: 'Enter the details that your cloud provider shows for the database.',
    help: [
      'Create a PostgreSQL database with your provider and allow connections from this computer.',
      'Copy host, port, database name, user and password from its page.',
    ],
    hostHint: 'Host name that your provider shows',
    passwordHint: 'Password of the database user',
  },
  lan: joining,
  remote: { ...joining, hostHint: 'Tailscale IP of the database server (starts with 100.)' },
  both: joining,
};

let onVerified = () => {};

export function startConnectionStep(goOn: () => void): void {
  onVerified = goOn;
  onSubmit('quickSetupSection', () => autoCreateDatabase());
  onSubmit('connectionForm', () => testConnection());
  element('resetRoleBtn').addEventListener('click', () => autoCreateDatabase({ mayResetRole: true }));
  element('keepRoleBtn').addEventListener('click', () => show('existingRoleWarning', false));
}

function onSubmit(formId: string, work: () => unknown): void {
  element(formId).addEventListener('submit', (event) => {
    event.preventDefault();
    work();
  });
}

export function prepareConnectionStep(): void {
  const { connectionMode, databaseLocation, savedAppCredentials } = wizard;
  const { description, help, hostHint, passwordHint } = guidance[connectionMode ?? databaseLocation ?? 'lan'];
  element('step3Description').textContent = description;
  element('hostHelp').textContent = hostHint;
  element('passwordHelp').textContent = passwordHint;
  element('connectionHelpContent').replaceChildren(...help.map(listItem));

  show('connectionHelp', help.length > 0);
  show('quickSetupSection', isLocalDatabase());
  showPasswordField();
  element('autoCreateStatus').textContent = '';
  show('existingRoleWarning', false);
  show('tailscaleSetup', connectionMode === 'remote' || connectionMode === 'both');
  show('dualConnectionSection', connectionMode === 'both');
  show('singleConnectionSection', connectionMode !== 'both');
  show('inlineTestResult', false);

  if (!isLocalDatabase() || !savedAppCredentials) return;
  fillSingleForm(savedAppCredentials);
  void autoTestAndProceed();
}

function showPasswordField(): void {
  show('autoInstalledMessage', wizard.autoInstallPassword !== null);
  show('manualPasswordSection', wizard.autoInstallPassword === null);
}

function listItem(text: string): HTMLLIElement {
  const item = document.createElement('li');
  item.textContent = text;
  return item;
}

async function autoCreateDatabase({ mayResetRole = false } = {}): Promise<void> {
  const postgresPassword = wizard.autoInstallPassword ?? fieldValue('postgresPassword');
  if (!postgresPassword) return showAlert('Enter the postgres superuser password.', 'error');
  const request = { ...readSingleForm(), password: generateSecurePassword(), postgresPassword };
  hideError();
  show('existingRoleWarning', false);
  const here = currentVisit();
  await whileBusy('autoCreateBtn', 'Creating Database…', async () => {
    try {
      const role = mayResetRole ? null : succeeded(await shell.findExistingRole(request));
      if (role?.exists) {
        element('existingRole').textContent = request.user;
        return show('existingRoleWarning');
      }
      succeeded(await shell.createDatabaseAndUser(request));
      await shell.saveAppCredentials(request);
    } catch (error) {
      if (!here.aborted) explainFailure(messageOf(error));
      return;
    }
    if (here.aborted) return;
    drawNote(element('autoCreateStatus'), 'done', 'Database created');
    fillSingleForm(request);
    await autoTestAndProceed();
  });
}

function succeeded<Kind extends Answer>(answer: Kind): Kind {
  if (!answer.success) throw new Error(answer.error ?? 'The database could not be created.');
  return answer;
}

function explainFailure(reason: string): void {
  showAlert(reason, 'error');
  if (reason !== wrongPostgresPassword) return;
  // A saved one may belong to an earlier installation: then only the user knows the right one.
  wizard.autoInstallPassword = null;
  showPasswordField();
}

async function testConnection(): Promise<void> {
  const config = readConnection();
  const mistake = findMistake(config);
  if (mistake) return showAlert(mistake, 'error');
  hideError();
  const here = currentVisit();
  await whileBusy('testConnBtn', 'Testing…', async () => {
    try {
      const answer = await shell.testDatabaseConnection(config);
      if (here.aborted) return;
      if (!answer.success) return showAlert(answer.error ?? 'The database does not answer.', 'error');
      updateSummary(config);
      onVerified();
    } catch (error) {
      showAlert(`The connection could not be tested: ${messageOf(error)}`, 'error');
    }
  });
}

/** Tries the details that the program filled in itself, and goes on when they work. */
async function autoTestAndProceed(): Promise<void> {
  const config = readConnection();
  const here = currentVisit();
  showResult('info', 'Verifying database connection...');
  try {
    const answer = await shell.testDatabaseConnection(config);
    if (here.aborted) return;
    if (!answer.success) {
      return showResult('warning', 'Auto-verify failed', `Click "Test Connection" to try again: ${answer.error}`);
    }
    updateSummary(config);
    showResult('success', 'Connection verified!', 'Proceeding to finish...');
    later(1000, onVerified);
  } catch (error) {
    showResult('warning', 'Auto-verify error', `Click "Test Connection" to try manually: ${messageOf(error)}`);
  }
}

const resultIcons = { info: 'clock', success: 'done', warning: 'warning' } satisfies Record<string, IconName>;

function showResult(type: keyof typeof resultIcons, title: string, text = ''): void {
  const box = element('inlineTestResult');
  draw(box, html`<b>${icon(resultIcons[type])} ${title}</b><p>${text}</p>`);
  box.className = `notice notice-${type}`;
  box.scrollIntoView({ block: 'nearest' });
}
