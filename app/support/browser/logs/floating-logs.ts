// The log viewer at the right edge of the window, which stays while the user moves between screens.
import { addStyles, draw, drawInto, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { divider } from './dividers.ts';
import {
  addPanel,
  connectToServerLogs,
  copyAllLogsToClipboard,
  downloadAllLogs,
  type LogPanel,
  logViewer,
  onLogViewerSwitched,
  panelTemplate,
  renderPanels,
} from './log-viewer.ts';
import styles from './logs.css' with { type: 'text' };

/**
 * The limits are in pixels. A position beyond them is ignored rather than moved to the nearest
 * allowed one, so the panel stays at its last valid size.
 */
const narrowest = 100;
const widest = 800;
const lowestPanel = 80;
const dividerHeight = 6;

/**
 * Read from storage once, when the module loads. A size that is missing, zero or not a number
 * falls back to 360 or 50. The width is in pixels, serverPanelHeight in percent of the room both
 * panels share.
 */
const floatingLogState = {
  isVisible: readStored('floatingLogVisible') === 'true',
  /** In this life of the page: only then is there a tab to open it again. */
  userOpened: false,
  width: Number(readStored('floatingLogWidth')) || 360,
  serverPanelHeight: Number(readStored('floatingServerPanelHeight')) || 50,
};

/**
 * The ids differ from those of the panels in the settings, because both places can be in the
 * document at once while showing the same stream.
 */
const serverPanel: LogPanel = {
  id: 'floatingServer',
  contentId: 'floatingServerContent',
  stream: 'server',
  isSmall: true,
};
const browserPanel: LogPanel = {
  id: 'floatingBrowser',
  contentId: 'floatingBrowserContent',
  stream: 'browser',
  isSmall: true,
};

addStyles(styles);
// Within the application, so that nothing of it is left on the sign-in screen.
const sidebar = drawInto(
  document.getElementById('mainApp')!,
  html`<aside id="floatingLogSidebar" class="hidden" aria-label="Log viewer">
    ${divider({ id: 'floatingLogEdge', label: 'Width of the log viewer', axis: 'x', moveTo: resizeFloatingSidebar, onEnd: keepWidth })}
    <div id="floatingLogHeader" class="log-head"><strong>Logs</strong><span class="spacer"></span>
      <button type="button" class="btn btn-small" title="Copy all" aria-label="Copy all" @click=${copyAllLogsToClipboard}>${icon('copy')}</button>
      <button type="button" class="btn btn-small" title="Download" aria-label="Download" @click=${downloadAllLogs}>${icon('download')}</button>
      <button type="button" class="btn btn-small" title="Close" aria-label="Close the log viewer" @click=${hideFloatingLogSidebar}>${icon('close')}</button></div>
    <section class="log-panel" id="floatingServerPanel">${panelTemplate(serverPanel)}</section>
    ${divider({ id: 'floatingPanelDivider', label: 'Height of the server logs', axis: 'y', moveTo: resizeFloatingPanels, onEnd: keepShare })}
    <section class="log-panel" id="floatingBrowserPanel">${panelTemplate(browserPanel)}</section>
  </aside>`,
);
const tab = drawInto(
  document.getElementById('mainApp')!,
  html`<button type="button" id="floatingLogTab" class="hidden" @click=${showFloatingLogSidebar}>Logs</button>`,
);
addPanel(serverPanel);
addPanel(browserPanel);
// Switching the viewer off closes the sidebar, but switching it on does not open it.
onLogViewerSwitched(() => {
  if (!logViewer.globalEnabled) hideFloatingLogSidebar();
});

/** Brings back what was open when the page was left. */
export function initFloatingLogViewer(): void {
  // The sizes are set even while the viewer is off, before the early return below.
  applySizes();
  if (!logViewer.globalEnabled) return;
  if (floatingLogState.isVisible) show();
  // Connects even if the sidebar is closed, so that server lines are gathered before it is opened.
  void connectToServerLogs();
}

export function showFloatingLogSidebar(): void {
  if (!logViewer.globalEnabled) {
    showNotice('Log Viewer is disabled. Enable it in Settings → Diagnostics.', 'info');
    return;
  }
  // From now on closing leaves the tab behind. A sidebar that initFloatingLogViewer brought back
  // does not set this, so closing that one leaves no tab.
  floatingLogState.userOpened = true;
  show();
  void connectToServerLogs();
}

export function hideFloatingLogSidebar(): void {
  setVisible(false);
  tab.classList.toggle('hidden', !floatingLogState.userOpened);
}

export function toggleFloatingLogSidebar(): void {
  if (floatingLogState.isVisible) hideFloatingLogSidebar();
  else showFloatingLogSidebar();
}

/**
 * The sidebar has to be visible before renderPanels runs, since that passes over panels out of
 * sight.
 */
function show(): void {
  applySizes();
  setVisible(true);
  tab.classList.add('hidden');
  renderPanels();
}

/**
 * The one place where visibility changes: state, storage, both classes and the button in the
 * settings are kept in step here.
 */
function setVisible(isVisible: boolean): void {
  floatingLogState.isVisible = isVisible;
  writeStored('floatingLogVisible', String(isVisible));
  sidebar.classList.toggle('hidden', !isVisible);
  document.body.classList.toggle('floating-log-open', isVisible);
  updateFloatingLogToggleButton(isVisible);
}

/** The button of the settings, where it is on screen. */
export function updateFloatingLogToggleButton(isOpen = floatingLogState.isVisible): void {
  const text = document.getElementById('floatingLogToggleText');
  // The settings need not be on screen. When they are drawn later, showState in log-settings.ts
  // calls this again and the button catches up.
  if (!text) return;
  text.textContent = isOpen ? 'Close Floating Viewer' : 'Open Floating Viewer';
  draw(document.getElementById('floatingLogToggleIcon')!, icon(isOpen ? 'close' : 'window'));
}

function applySizes(): void {
  const { width, serverPanelHeight } = floatingLogState;
  // Set on the root element, so that styles anywhere in the page can use the width, not just those
  // of the sidebar.
  document.documentElement.style.setProperty('--floating-log-width', `${width}px`);
  // The two shares add up to 100: a stored 30 gives the server panel 30 and the browser panel 70
  // of the free room.
  document.getElementById('floatingServerPanel')!.style.flexGrow = String(serverPanelHeight);
  document.getElementById('floatingBrowserPanel')!.style.flexGrow = String(100 - serverPanelHeight);
}

function resizeFloatingSidebar(position: number): void {
  // The sidebar ends at the right edge, so its width is what lies to the right of the pointer. In
  // a window 1280 wide, position 900 gives 380; the most allowed there is 640, half the window, as
  // that is less than 800.
  const width = window.innerWidth - position;
  if (width < narrowest || width > Math.min(widest, window.innerWidth / 2)) return;
  floatingLogState.width = width;
  applySizes();
}

function resizeFloatingPanels(position: number): void {
  const top = document.getElementById('floatingLogHeader')!.getBoundingClientRect().bottom;
  // The room for both panels is what remains below the header without the divider. With the header
  // ending at 40 and the sidebar at 846, that is 800; position 280 gives a height of 240, stored
  // as 30 percent. Heights from 80 to 720 are accepted.
  const area = sidebar.getBoundingClientRect().bottom - top - dividerHeight;
  const height = position - top;
  if (height < lowestPanel || height > area - lowestPanel) return;
  floatingLogState.serverPanelHeight = (height / area) * 100;
  applySizes();
}

/**
 * Called when a drag or key press ends, so that storage is not written at every movement of the
 * pointer.
 */
function keepWidth(): void {
  writeStored('floatingLogWidth', String(floatingLogState.width));
}

function keepShare(): void {
  writeStored('floatingServerPanelHeight', String(floatingLogState.serverPanelHeight));
}
