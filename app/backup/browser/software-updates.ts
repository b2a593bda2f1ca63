// The running version, and the way to a newer one. Only the desktop shell can install it, and never before everything
// was saved.
import { appVersion, fetchAppVersion } from '../../frame/browser/branding.ts';
import { askDesktop, callDesktop, hasDesktopOperation } from '../../frame/browser/desktop-bridge.ts';
import { draw, html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { formatDateDisplay, formatMoment } from '../../frame/browser/local-dates.ts';
import { switchRow } from '../../frame/browser/main-app/setting-row.ts';
import { showVersionUpdateBadge } from '../../frame/browser/main-app/update-badge.ts';
import { showNotice, showProgress } from '../../frame/browser/notice.ts';
import { readStored, writeStored } from '../../frame/browser/storage.ts';
import { createPreUpdateBackup } from './create-backup.ts';

/**
 * "remote" is for a page without the desktop shell, where `getAppVersion` gives null.
 */
type VersionStatus = 'up-to-date' | 'update-available' | 'remote';

/**
 * With `success` false the check itself failed, and the other fields are not looked at.
 */
interface UpdateCheck {
  success: boolean;
  updateAvailable?: boolean;
  version?: string;
  releaseDate?: string | null;
}

/**
 * Holds "true" or "false" as text. Nothing stored counts as on, because the switch is drawn on and
 * only "false" turns it off.
 */
const automaticKey = 'autoUpdatesEnabled';
/**
 * The moment of the last check that got an answer, as an ISO string. A failed check leaves it
 * unchanged.
 */
const lastCheckKey = 'lastUpdateCheck';

/**
 * `look` is put behind the class `message`, so an empty one leaves the plain card.
 */
const statuses: Record<VersionStatus, { text: string; look: string; icon: IconName }> = {
  'up-to-date': { text: "You're running the latest version", look: 'message-success', icon: 'complete' },
  'update-available': { text: 'A newer version is available', look: 'message-warning', icon: 'up' },
  remote: { text: 'Updates managed from host machine', look: '', icon: 'window' },
};

/** Draws the block of the settings. */
export async function showSoftwareUpdates(container: HTMLElement): Promise<void> {
  // Without the desktop shell the switch is not drawn at all, which is why `loadCurrentVersion`
  // asks whether the field exists.
  const isDesktop = hasDesktopOperation('checkForUpdates');
  // What was found or is being downloaded stays on screen.
  if (!document.getElementById('currentVersionCard'))
    draw(
      container,
      html`<div class="stack software-updates">
        <div class="message" id="currentVersionCard">
          <strong>Version <span id="currentVersionText"></span></strong>
          <p><span id="versionStatusIcon"></span> <span id="versionStatusText"></span></p>
        </div>
        <p class="hidden" id="remoteAccessUpdateNotice">New versions are installed on the computer that the program runs on.</p>
        <div class="message message-warning hidden" id="updateAvailableCard">
          <p>Version <strong id="availableVersionText"></strong><span id="availableVersionDate"></span></p>
          <button type="button" class="btn btn-primary" @click=${downloadUpdateNow}>Back up and download</button>
        </div>
        <div class="message hidden" id="downloadProgressCard" role="status">Downloading the update. You can go on working.</div>
        <div class="toolbar">
          <button type="button" class="btn" id="checkUpdatesBtn" @click=${checkForUpdatesManual}>Check for updates</button>
          <span class="text-muted" id="lastUpdateCheck"></span>
        </div>
        ${
          isDesktop
            ? switchRow({
                id: 'autoUpdateToggle',
                title: 'Automatic updates',
                hint: 'Looks for new versions by itself, and asks before it installs one.',
                isOn: true,
                onChange: toggleAutoUpdates,
              })
            : null
        }
      </div>`,
    );
  // Runs even when the block was there already, and so brings the version and the last check up to
  // date.
  await loadCurrentVersion();
}

/**
 * Fills in the block, which has to be drawn before. In the desktop shell the version comes from
 * there, otherwise from the server, and then the button for checking gives way to the notice for
 * remote computers.
 */
export async function loadCurrentVersion(): Promise<void> {
  const version = await callDesktop<string>('getAppVersion');
  if (version === null) {
    // Has to be awaited, since `appVersion()` is read right after this block.
    await fetchAppVersion();
    setVersionCardStatus('remote');
    element('remoteAccessUpdateNotice').classList.remove('hidden');
    element('checkUpdatesBtn').classList.add('hidden');
  }
  element('currentVersionText').textContent = version ?? appVersion();
  updateLastCheckDate();
  // Turns the switch off if that was stored. The second condition covers pages where there is no
  // switch.
  if (readStored(automaticKey) === 'false' && field('autoUpdateToggle')) field('autoUpdateToggle').checked = false;
}

/**
 * The button is locked while the check runs, so a second click can't start another. Errors end
 * here as a notice.
 */
export async function checkForUpdatesManual(): Promise<void> {
  const button = element('checkUpdatesBtn') as HTMLButtonElement;
  const text = button.textContent;
  button.textContent = 'Checking...';
  button.disabled = true;
  try {
    // The return stands inside the `try`, so `finally` still gives the button its label back.
    if (!hasDesktopOperation('checkForUpdates'))
      return void showNotice(
        'Software updates can only be managed from the host machine. Contact your system administrator.',
        'info',
      );
    const check = await askDesktop<UpdateCheck>('checkForUpdates');
    // An answer without success is thrown, so it takes the same way as a call that failed: no new
    // date of the last check, and the notice of an error.
    if (!check.success) throw new Error('The release feed did not answer');
    // Written before the answer is looked into, because a check that found nothing new counts as
    // well.
    writeStored(lastCheckKey, new Date().toISOString());
    updateLastCheckDate();
    if (check.updateAvailable) showUpdate(check);
    else {
      setVersionCardStatus('up-to-date');
      showNotice('You are running the latest version!', 'success');
    }
  } catch (error) {
    console.error('The check for updates failed:', error);
    showNotice('Error checking for updates. Please try again later.', 'error');
  } finally {
    button.textContent = text;
    button.disabled = false;
  }
}

function showUpdate({ version = '', releaseDate }: UpdateCheck): void {
  // `downloadUpdateNow` reads the version back from this element, so it must hold the bare version
  // and no other words.
  element('availableVersionText').textContent = version;
  // The first ten characters of an ISO moment are its day, and the time is cut off. Without a
  // release date the text is emptied, so none is left from an earlier check.
  element('availableVersionDate').textContent = releaseDate
    ? `, released ${formatDateDisplay(releaseDate.slice(0, 10))}`
    : '';
  element('updateAvailableCard').classList.remove('hidden');
  setVersionCardStatus('update-available');
  showVersionUpdateBadge(version);
  showNotice(`Update ${version} available!`, 'success');
}

/**
 * The order is the point: the backup comes first, and the download starts only when that has
 * succeeded. The backup is given the version that `showUpdate` has written into the card.
 */
export async function downloadUpdateNow(): Promise<void> {
  const saved = await showProgress(
    'Creating pre-update backup for safety...',
    createPreUpdateBackup(element('availableVersionText').textContent!),
  );
  // Ends the whole update. Nothing has been downloaded by then, and the card stays, so the button
  // can be used again.
  if (!saved.success)
    return void showNotice(`Pre-update backup failed! Update cancelled for safety. Error: ${saved.error}`, 'error');
  if (!hasDesktopOperation('downloadUpdate'))
    return void showNotice('Download failed: Not running in desktop app', 'error');
  showNotice('Pre-update backup created! Downloading update...', 'success');
  // Hides the card with its button, so no second download can be started from there in the
  // meantime.
  showDownloading(true);
  try {
    await askDesktop('downloadUpdate');
    showNotice('Update downloaded! Restart to install.', 'success');
  } catch (error) {
    console.error('The update could not be downloaded:', error);
    showNotice('Download failed. Please try again.', 'error');
    // Brings the card back for another try, which makes a new backup first.
    showDownloading(false);
  }
}

export function toggleAutoUpdates(): void {
  const isOn = field('autoUpdateToggle').checked;
  // Stored as text, which `loadCurrentVersion` compares with "false".
  writeStored(automaticKey, String(isOn));
  // The shell looks for new versions before there is a page.
  void callDesktop('setAutomaticUpdates', isOn);
  if (isOn) showNotice('Automatic updates enabled', 'success');
  else showNotice('Automatic updates disabled. You will need to check manually.', 'info');
}

/**
 * Replaces the whole class attribute, so the look of the former status goes away. Any other class
 * put on the card would be lost here, too.
 */
function setVersionCardStatus(status: VersionStatus): void {
  const { text, look, icon: name } = statuses[status];
  element('currentVersionCard').className = `message ${look}`;
  element('versionStatusText').textContent = text;
  draw(element('versionStatusIcon'), icon(name));
}

/**
 * Empties the text when no check has been stored yet.
 */
function updateLastCheckDate(): void {
  const moment = readStored(lastCheckKey);
  element('lastUpdateCheck').textContent = moment ? `Last checked ${formatMoment(moment)}` : '';
}

/**
 * Swaps the two cards: true shows the progress and hides the offer, false does the reverse. One of
 * them is visible after each call.
 */
function showDownloading(isDownloading: boolean): void {
  element('updateAvailableCard').classList.toggle('hidden', isDownloading);
  element('downloadProgressCard').classList.toggle('hidden', !isDownloading);
}

/**
 * The exclamation mark checks nothing at run time. Before `showSoftwareUpdates` has drawn the
 * block this returns null, and its callers would fail.
 */
function element(id: string): HTMLElement {
  return document.getElementById(id)!;
}
