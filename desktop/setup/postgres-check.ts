// The step between 2 and 3 for a new database on this computer: is PostgreSQL there and does it run? Installs it when
// it is missing.

import { draw } from '../../app/frame/browser/draw.ts';
import { type IconName, icon } from '../../app/frame/browser/icons.ts';
import type { InstallProgress, PostgresDetection } from '../bridge.ts';
import { showAlert } from './alerts.ts';
import { drawNote, element, show } from './elements.ts';
import { messageOf, shell } from './shell-bridge.ts';
import { currentVisit, later, showOnly, showStep, wizard } from './wizard.ts';

const downloadPages = 'https://www.postgresql.org/download/';
const lookAgainMs = 3000;

const boxes = ['postgresNotInstalledBox', 'postgresStaleInstallBox', 'postgresServiceStoppedBox', 'postgresReadyBox'];
const installSections = ['autoInstallSection', 'autoInstallProgress', 'manualInstallSection'];
const icons = { success: 'done', error: 'close', warning: 'warning' } satisfies Record<string, IconName>;

type RowState = keyof typeof icons | 'checking';

let goOn = () => {};
let isInstalling = false;

export function startPostgresCheck(onReady: () => void): void {
  goOn = onReady;
  shell.onPostgreSQLInstallProgress(updateInstallProgress);
  onClick('#autoInstallBtn', startAutoInstallPostgreSQL);
  onClick('#preferManual', () => showOnly(installSections, 'manualInstallSection'));
  onClick('#preferAutomatic', () => showOnly(installSections, 'autoInstallSection'));
  onClick('#startServiceBtn', startPostgreSQLServiceClick);
  onClick('[data-download]', openPostgreSQLDownload);
  onClick('[data-recheck]', recheckPostgreSQL);
}

function onClick(selector: string, work: () => unknown): void {
  for (const button of document.querySelectorAll(selector)) button.addEventListener('click', work);
}

export function enterPostgresCheck(): void {
  showStep('2half');
  // Whoever leaves this step wants no database here, or not yet.
  currentVisit().addEventListener('abort', () => void shell.cancelPostgreSQLInstall());
  void checkPostgreSQLStatus();
}

async function checkPostgreSQLStatus(): Promise<void> {
  for (const row of ['detectInstalled', 'detectService', 'detectConnection']) {
    setDetectionStatus(row, 'checking', 'Checking...');
  }
  showOutcome(null);
  await detect();
}

let latestDetection = 0;

async function detect(): Promise<void> {
  const here = currentVisit();
  const number = ++latestDetection;
  const isOutdated = () => here.aborted || number !== latestDetection;
  try {
    const detection = await shell.detectPostgreSQL();
    if (isOutdated()) return;
    wizard.postgresDetectionResult = detection;
    showDetection(detection);
    // A service takes its time to start, or is started by hand. Looking again disturbs nobody.
    const isStopped = detection.installed && !detection.serviceRunning;
    if (isStopped) later(lookAgainMs, () => isOutdated() || detect());
  } catch (error) {
    if (isOutdated()) return;
    setDetectionStatus('detectInstalled', 'error', `Detection failed: ${messageOf(error)}`);
    setDetectionStatus('detectService', 'error', 'Unable to check');
    setDetectionStatus('detectConnection', 'error', 'Unable to check');
    showNotInstalled();
  }
}

type RowStatus = [RowState, string];

interface Findings {
  installed: RowStatus;
  /** Absent: nothing can be said of it, and its spinner goes on. */
  service?: RowStatus;
  connection?: RowStatus;
}

function showDetection(detection: PostgresDetection): void {
  const findings = describeDetection(detection);
  setDetectionStatus('detectInstalled', ...findings.installed);
  if (findings.service) setDetectionStatus('detectService', ...findings.service);
  if (findings.connection) setDetectionStatus('detectConnection', ...findings.connection);

  const { installed, staleInstall, serviceName, serviceRunning, version } = detection;
  if (staleInstall) showStaleInstall(detection);
  else if (!installed) showNotInstalled(detection.canInstall);
  else if (serviceRunning) void showPostgreSQLReady(version);
  else if (serviceName) showOutcome('postgresServiceStoppedBox');
}

function describeDetection(detection: PostgresDetection): Findings {
  const { installed, staleInstall, serviceName, serviceRunning, version, binPath } = detection;
  if (staleInstall) {
    return {
      installed: ['warning', `Leftover files from v${version ?? 'unknown'} found (incomplete uninstall)`],
      service: ['error', 'PostgreSQL not properly installed'],
      connection: ['error', 'Cannot connect - not installed'],
    };
  }
  if (!installed) return { installed: ['error', 'PostgreSQL not found on this computer'] };
  const place = binPath ?? 'unknown location';
  const found: RowStatus = ['success', `Version ${version ?? 'unknown'} found at ${place}`];
  if (serviceName && !serviceRunning) {
    return {
      installed: found,
      service: ['warning', `Service "${serviceName}" is installed but not running`],
      connection: ['error', 'Cannot connect - service not running'],
    };
  }
  return {
    installed: found,
    service: serviceName ? ['success', `Service "${serviceName}" is running`] : ['warning', 'Service status unknown'],
    connection: serviceRunning
      ? ['success', 'PostgreSQL is accepting connections']
      : ['warning', 'Waiting for service to start...'],
  };
}

function setDetectionStatus(row: string, state: RowState, message: string): void {
  const mark = element(`${row}Icon`);
  draw(mark, state === 'checking' ? null : icon(icons[state]));
  mark.className = `check-icon ${state === 'checking' ? 'spinner' : `check-${state}`}`;
  element(`${row}Status`).textContent = message;
}

function showOutcome(box: string | null): void {
  showOnly(boxes, box);
  element<HTMLButtonElement>('step2halfNext').disabled = box !== 'postgresReadyBox';
}

/** Other systems than Windows bring PostgreSQL among their own packages. */
function showNotInstalled(canInstall = true): void {
  showOutcome('postgresNotInstalledBox');
  show('preferAutomatic', canInstall);
  if (!canInstall) showOnly(installSections, 'manualInstallSection');
  later(2000, () => {
    const prefersManual = !element('manualInstallSection').classList.contains('hidden');
    if (!prefersManual) void startAutoInstallPostgreSQL();
  });
}

function showStaleInstall({ version, binPath }: PostgresDetection): void {
  element('staleVersion').textContent = version ?? 'unknown';
  element('stalePath').textContent =
    binPath?.replace(/[\\/]bin$/, '') ?? `C:\\Program Files\\PostgreSQL\\${version ?? 'XX'}`;
  showOutcome('postgresStaleInstallBox');
}

async function startAutoInstallPostgreSQL(): Promise<void> {
  showOnly(installSections, 'autoInstallProgress');
  if (isInstalling) return;
  isInstalling = true;
  element('installProgressText').textContent = 'Preparing...';
  drawProgress(0);
  try {
    const answer = await shell.autoInstallPostgreSQL();
    if (answer.success) finishInstallation(answer.password);
    else giveUpInstallation(`Installation failed: ${answer.error || 'Unknown error. Please try manual installation.'}`);
  } catch (error) {
    giveUpInstallation(`Installation error: ${messageOf(error)}. Please try manual installation.`);
  } finally {
    isInstalling = false;
  }
}

function finishInstallation(password: string): void {
  wizard.autoInstallPassword = password;
  drawProgress(100, 'success');
  drawNote(element('installProgressText'), 'done', 'Database installed successfully!');
  if (wizard.currentStep !== '2half') return;
  showAlert('PostgreSQL installed successfully! Continuing setup...', 'success');
  later(2000, checkPostgreSQLStatus);
}

function giveUpInstallation(message: string): void {
  showOnly(installSections, 'autoInstallSection');
  if (wizard.currentStep === '2half') showAlert(message, 'error');
}

/** Download, installation and verification share one bar. */
function updateInstallProgress({ phase, percent = 0, message }: InstallProgress): void {
  const line = element('installProgressText');
  if (phase === 'downloading') {
    drawProgress(Math.round(percent * 0.5));
    line.textContent = `Downloading database... ${percent}%`;
  } else if (phase === 'installing') {
    drawProgress(50 + Math.round(percent * 0.4));
    line.textContent = message ?? 'Installing database...';
  } else if (phase === 'verifying') {
    drawProgress(90 + Math.round(percent * 0.1));
    line.textContent = 'Verifying installation...';
  } else if (phase === 'complete') {
    drawProgress(100, 'success');
    drawNote(line, 'done', 'Setup complete!');
  } else {
    drawProgress(percent, 'error');
    drawNote(line, 'close', message ?? 'The installation failed.');
  }
}

function drawProgress(percent: number, state = ''): void {
  const bar = element('installProgressBar');
  bar.style.width = `${percent}%`;
  bar.className = state && `progress-${state}`;
}

async function startPostgreSQLServiceClick(): Promise<void> {
  const serviceName = wizard.postgresDetectionResult?.serviceName;
  if (!serviceName) return showAlert('Service name not found. Please try rechecking.', 'error');
  showAlert('Starting PostgreSQL service...', 'info');
  try {
    const answer = await shell.startPostgreSQLService(serviceName);
    if (!answer.success) {
      const reason = answer.error || 'Unknown error. Try running as Administrator.';
      return showAlert(`Failed to start service: ${reason}`, 'error');
    }
    showAlert('PostgreSQL service started successfully!', 'success');
    later(1500, checkPostgreSQLStatus);
  } catch (error) {
    showAlert(`Error starting service: ${messageOf(error)}`, 'error');
  }
}

function recheckPostgreSQL(): void {
  showAlert('Rechecking PostgreSQL status...', 'info');
  void checkPostgreSQLStatus();
}

async function showPostgreSQLReady(version: string | null): Promise<void> {
  const here = currentVisit();
  element('postgresVersion').textContent = version ? `v${version}` : '';
  showOutcome('postgresReadyBox');
  if (!wizard.autoInstallPassword || !wizard.savedAppCredentials) await useSavedCredentials();
  if (!here.aborted) later(1500, goOn);
}

/** An earlier installation on this computer left its passwords, which nobody else ever saw. */
async function useSavedCredentials(): Promise<void> {
  try {
    const saved = await shell.getSavedPostgresCredentials();
    if (!saved.found) return;
    wizard.autoInstallPassword ??= saved.postgresPassword ?? null;
    if (saved.appUserPassword) {
      wizard.savedAppCredentials = {
        host: saved.appHost || 'localhost',
        port: String(saved.appPort || 5432),
        database: saved.appDatabase || 'corvanta_pro_db',
        user: saved.appUser || 'corvanta_pro_user',
        password: saved.appUserPassword,
      };
      showAlert('Found saved database credentials - reconnecting automatically!', 'success');
    } else if (saved.postgresPassword) {
      showAlert('Found saved credentials from previous installation!', 'success');
    }
  } catch {
    // Without them the user types the password.
  }
}

async function openPostgreSQLDownload(): Promise<void> {
  const isOtherSystem = wizard.postgresDetectionResult?.canInstall === false;
  const downloadPage = isOtherSystem ? downloadPages : `${downloadPages}windows/`;
  try {
    await shell.openExternalUrl(downloadPage);
  } catch {
    window.open(downloadPage);
  }
}
