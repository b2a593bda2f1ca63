// The log viewer under Diagnostics: its switch, and both streams side by side.
import { draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { divider } from './dividers.ts';
import { toggleFloatingLogSidebar, updateFloatingLogToggleButton } from './floating-logs.ts';
import {
  addPanel,
  connectToServerLogs,
  copyAllLogsToClipboard,
  copyBrowserLogs,
  copyServerLogs,
  downloadAllLogs,
  type LogPanel,
  logViewer,
  onLogViewerSwitched,
  panelTemplate,
  renderPanels,
  showConnection,
  toggleGlobalLogViewer,
  updateMaxLogEntries,
} from './log-viewer.ts';

/**
 * In pixels. Each of the two panels keeps at least this width when the divider is moved.
 */
const narrowestPanel = 200;
const dividerWidth = 6;

const serverPanel: LogPanel = { id: 'serverLog', contentId: 'serverLogsContent', stream: 'server', isSmall: false };
const browserPanel: LogPanel = { id: 'browserLog', contentId: 'browserLogsContent', stream: 'browser', isSmall: false };

// The panels are registered when the module loads, long before they may be drawn. Until their
// elements exist, renderPanels passes over them.
addPanel(serverPanel);
addPanel(browserPanel);
// Runs at each switch, also when it comes while the settings are not on screen; showState then
// returns at once.
onLogViewerSwitched(showState);

/**
 * Draws both the message for the off state and the whole viewer, whichever applies. showState then
 * hides what does not fit, so switching needs no new drawing.
 */
export function showLogViewer(container: HTMLElement): void {
  draw(
    container,
    html`${switchRow({
      id: 'logViewerSwitch',
      title: html`Log Viewer <span id="logViewerStatusLabel" class="badge"></span>`,
      hint: 'Shows what the page and the server write while they work. Server lines are for the primary administrator.',
      isOn: logViewer.globalEnabled,
      onChange: (event) => toggleGlobalLogViewer((event.target as HTMLInputElement).checked),
    })}
      <p id="logViewerOffMessage" class="text-muted">The log viewer is off.</p>
      <div id="logSettingsPanel" class="toolbar">
        <label class="toolbar-field"><span>Lines kept: <span id="maxLogEntriesDisplay">${logViewer.maxEntries}</span></span>
          <input type="range" id="maxLogEntries" min="100" max="5000" step="100" .value=${String(logViewer.maxEntries)}
            @input=${changeMost}></label>
        <span class="spacer"></span>
        <button type="button" class="btn btn-small" id="floatingLogToggleBtn" @click=${toggleFloatingLogSidebar}>
          <span id="floatingLogToggleIcon"></span><span id="floatingLogToggleText"></span></button>
        <button type="button" class="btn btn-small" @click=${copyAllLogsToClipboard}>${icon('copy')}Copy all</button>
        <button type="button" class="btn btn-small" @click=${downloadAllLogs}>${icon('download')}Download</button>
      </div>
      <div id="logViewerContainer">
        <section class="log-panel" id="serverLogsPanel">${panelTemplate(
          serverPanel,
          html`<span id="serverLogStatus" class="status"></span>${copyButton('server', copyServerLogs)}
            ${collapseButton('server', 'left', toggleServerLogsPanel)}`,
        )}</section>
        ${divider({ id: 'logPanelDivider', label: 'Width of the server logs', axis: 'x', moveTo: resizeLogPanels })}
        <section class="log-panel" id="browserLogsPanel">${panelTemplate(
          browserPanel,
          html`${copyButton('browser', copyBrowserLogs)}${collapseButton('browser', 'right', toggleBrowserLogsPanel)}`,
        )}</section>
      </div>`,
  );
  // Has to follow draw, because it looks up the elements just made and relies on their being
  // there.
  showState();
  // A connection that the sidebar has already opened is left alone, so coming back to the settings
  // does not open another.
  if (logViewer.globalEnabled) void connectToServerLogs();
}

const copyButton = (stream: string, copy: () => unknown) =>
  html`<button type="button" class="btn btn-small btn-quiet" title="Copy" aria-label="Copy the ${stream} logs"
    @click=${copy}>${icon('copy')}</button>`;

/** Its arrow turns round with the panel. */
const collapseButton = (stream: string, edge: 'left' | 'right', toggle: () => void) =>
  html`<button type="button" class="btn btn-small btn-quiet log-collapse" title="Collapse or expand" aria-expanded="true"
    aria-label="The ${stream} logs" @click=${toggle}>${icon(edge)}</button>`;

export const toggleServerLogsPanel = () => toggleLogPanel('serverLogsPanel');
export const toggleBrowserLogsPanel = () => toggleLogPanel('browserLogsPanel');

/** A collapsed panel is a strip that leaves its room to the other one. */
function toggleLogPanel(id: string): void {
  // Both panels go through here, told apart by their id. The button is found by its class inside
  // the panel, so each panel must contain exactly such a button.
  const panel = document.getElementById(id)!;
  // toggle returns whether the class is now present, which makes ariaExpanded its opposite.
  const isCollapsed = panel.classList.toggle('collapsed');
  panel.querySelector('.log-collapse')!.ariaExpanded = String(!isCollapsed);
  // The width that the divider gave goes with it.
  document.getElementById('serverLogsPanel')!.style.flex = '';
  // Lines that were out of sight during the collapse were not drawn, so the panel is brought up to
  // date at once instead of with the next line.
  renderPanels();
}

function showState(): void {
  const label = document.getElementById('logViewerStatusLabel');
  // The label stands for the whole page of settings: if it is missing, so are the other elements,
  // which are then used below without a check.
  if (!label) return;
  const isOn = logViewer.globalEnabled;
  label.textContent = isOn ? 'ON' : 'OFF';
  label.classList.toggle('badge-success', isOn);
  label.classList.toggle('badge-danger', !isOn);
  for (const id of ['logSettingsPanel', 'logViewerContainer'])
    document.getElementById(id)!.classList.toggle('hidden', !isOn);
  document.getElementById('logViewerOffMessage')!.classList.toggle('hidden', isOn);
  showConnection();
  updateFloatingLogToggleButton();
  // Comes last, after the container has lost its 'hidden' class; before that the panels would
  // count as out of sight and be left undrawn.
  renderPanels();
}

/**
 * Fires while the slider is still moving, and the lists are cut at once. Passing 100 on the way
 * drops all but the last 100 server lines, and moving back up does not return them.
 */
function changeMost(event: Event): void {
  const { value } = event.target as HTMLInputElement;
  document.getElementById('maxLogEntriesDisplay')!.textContent = value;
  updateMaxLogEntries(value);
}

function resizeLogPanels(position: number): void {
  const container = document.getElementById('logViewerContainer')!;
  // Beside a collapsed strip the other panel takes the room, so a fixed width would get in the
  // way.
  if (container.querySelector('.collapsed')) return;
  const { left, width } = container.getBoundingClientRect();
  // The position is taken as the middle of the divider, hence half its width is subtracted. With
  // the container at 40 and 1000 wide, position 443 gives 400 pixels, or 40 percent; widths from
  // 200 to 794 are accepted.
  const serverWidth = position - left - dividerWidth / 2;
  if (serverWidth < narrowestPanel || serverWidth > width - narrowestPanel - dividerWidth) return;
  // A percentage lets the panel follow when the window changes size. It is not stored, as this
  // divider is given no onEnd.
  document.getElementById('serverLogsPanel')!.style.flex = `0 0 ${(serverWidth / width) * 100}%`;
}
