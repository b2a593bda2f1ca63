// The lines of the page's console and of the server's, for whoever looks for a fault: the settings show them side by side, a
// sidebar keeps them in sight on every screen. Both places share what stands here.
import type { Socket } from 'socket.io-client';
import { copyText } from '../../../frame/browser/clipboard.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { drawInPlace, html, repeat, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { browserLogs, keepBrowserLogs, type LogEntry, onBrowserLog } from '../../../frame/browser/health/page-log.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { onSignedOut, state } from '../../../frame/browser/state.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';

/** Where one stream is shown: the ids of its filter, search and count begin with `id`. */
export interface LogPanel {
  id: string;
  /**
   * The element that holds the lines. Whether it exists and is visible decides whether the panel
   * is drawn.
   */
  contentId: string;
  stream: Stream;
  /**
   * A small panel has no search field, shows the time in 24 hours and cuts long messages.
   */
  isSmall: boolean;
}
export type Stream = 'server' | 'browser';

/** However many lines come, the panels are drawn four times a second, and less often where that takes long. */
const renderThrottleDelay = 250;
const defaultFilter = 'all';
const usualEntries = 1_000;
const longestSmallMessage = 200;

/**
 * The state both places share. The serverLogs array is replaced by a new one on history, on a new
 * limit and on disconnecting, so read it from here each time rather than keeping a reference. A
 * missing, unreadable or zero maxEntries becomes 1000.
 */
export const logViewer = {
  serverLogs: [] as LogEntry[],
  browserLogs,
  maxEntries: Number.parseInt(readStored('logViewerMaxEntries') ?? '', 10) || usualEntries,
  globalEnabled: readStored('logViewerGlobalEnabled') === 'true',
  isServerConnected: false,
  serverSocket: null as Socket | null,
};

/**
 * Panels are added and not removed again; whether one is on screen is asked anew at each drawing.
 */
const panels = new Set<LogPanel>();
/** The ids of panels that stay where they are while lines come. */
const readPanels = new Set<string>();
const switchListeners = new Set<() => void>();
let lastRenderMs = 0;
let renderThrottleTimer: ReturnType<typeof setTimeout> | null = null;

keepBrowserLogs(logViewer.maxEntries);
onBrowserLog(renderSoon);
onSignedOut(disconnect);

export function addPanel(panel: LogPanel): void {
  panels.add(panel);
}

/** Hears when the viewer was switched on or off. */
export function onLogViewerSwitched(listener: () => void): void {
  switchListeners.add(listener);
}

/**
 * The new value must be set before the listeners run, because they read it from logViewer.
 * Connecting is not awaited, so they may run before the connection stands.
 */
export function toggleGlobalLogViewer(enabled: boolean): void {
  logViewer.globalEnabled = enabled;
  writeStored('logViewerGlobalEnabled', String(enabled));
  if (enabled) void connectToServerLogs();
  else disconnect();
  for (const listener of switchListeners) listener();
}

/** One connection a page: a live one, or one that is on its way back, is left alone. */
export async function connectToServerLogs(): Promise<void> {
  if (logViewer.serverSocket) return;
  // The library is loaded only when a connection is wanted. If that fails, the status says so and
  // a later call can try again.
  const client = await import('socket.io-client').catch(() => null);
  if (!client) {
    showConnection('Socket.io not loaded', 'status-refused');
    return;
  }
  // Asked again, because much can happen during the import: a second call may have made the
  // socket, the viewer may have been switched off, or the user may have signed out.
  if (logViewer.serverSocket || !logViewer.globalEnabled || !state.user) return;
  const socket = client.io({ transports: ['websocket', 'polling'], forceNew: true });
  // Kept at once and not only on 'connect', so that a connection still being made also stops a
  // second one.
  logViewer.serverSocket = socket;
  socket.on('connect', () => {
    setConnected(true);
    // Sent after every connect, including a reconnect. The answer replaces the list instead of
    // being added to it, so lines already shown do not appear twice.
    socket.emit('requestLogHistory', { userId: state.user?.id, sessionToken: readStored('token') });
  });
  socket.on('disconnect', () => setConnected(false));
  socket.on('connect_error', () => showConnection('Connecting...', 'status-soon'));
  socket.on('serverLog', (entry: LogEntry) => {
    logViewer.serverLogs.push(entry);
    // Dropping one line for each new one is enough, because the list is cut to the limit whenever
    // history arrives or the limit changes.
    if (logViewer.serverLogs.length > logViewer.maxEntries) logViewer.serverLogs.shift();
    renderSoon();
  });
  socket.on('logHistory', (entries: LogEntry[]) => {
    // Keeps the newest lines; a shorter history stays whole.
    logViewer.serverLogs = entries.slice(-logViewer.maxEntries);
    renderSoon();
  });
}

/** The lines go too, also from panels out of sight: whoever signs in next may not be allowed to read them. */
function disconnect(): void {
  // The handlers go first, so that the old socket can no longer change the state or the status.
  // That is why setConnected is called by hand at the end.
  logViewer.serverSocket?.removeAllListeners();
  logViewer.serverSocket?.disconnect();
  logViewer.serverSocket = null;
  logViewer.serverLogs = [];
  // It is enough here that the element exists. renderPanels would skip a hidden panel and leave
  // the old lines in it.
  for (const panel of panels) if (panel.stream === 'server' && document.getElementById(panel.contentId)) render(panel);
  setConnected(false);
}

function setConnected(isConnected: boolean): void {
  logViewer.isServerConnected = isConnected;
  showConnection();
}

/**
 * A given text and look hold only until the next call; without them the status follows
 * isServerConnected. The element belongs to the settings and may be absent.
 */
export function showConnection(text?: string, look?: string): void {
  const place = document.getElementById('serverLogStatus');
  if (!place) return;
  const { isServerConnected } = logViewer;
  place.className = `status ${look ?? (isServerConnected ? 'status-paid' : 'status-refused')}`;
  place.textContent = text ?? (isServerConnected ? 'Connected' : 'Disconnected');
}

/**
 * A lower limit takes effect at once on both streams. The text is stored as given and parsed in
 * the same way when the page next loads.
 */
export function updateMaxLogEntries(value: string): void {
  logViewer.maxEntries = Number.parseInt(value, 10) || usualEntries;
  writeStored('logViewerMaxEntries', value);
  keepBrowserLogs(logViewer.maxEntries);
  logViewer.serverLogs = logViewer.serverLogs.slice(-logViewer.maxEntries);
  renderPanels();
}

function renderSoon(): void {
  // A timer already running is kept, so a hundred lines within the delay cause one drawing. If the
  // last one took 20 ms, the delay is 250 ms; after 80 ms it is 400, which leaves the page most of
  // the time for other work.
  renderThrottleTimer ??= setTimeout(renderPanels, Math.max(renderThrottleDelay, lastRenderMs * 5));
}

/** Only what is on screen. */
export function renderPanels(): void {
  // A direct call, as from the filter or the search, also does the work of a waiting timer.
  // Clearing the variable lets renderSoon set the next one.
  if (renderThrottleTimer) clearTimeout(renderThrottleTimer);
  renderThrottleTimer = null;
  const start = performance.now();
  // Whoever makes a hidden panel visible must call this afterwards, or it shows old lines until
  // the next one comes.
  for (const panel of panels) if (document.getElementById(panel.contentId)?.checkVisibility()) render(panel);
  lastRenderMs = performance.now() - start;
}

function render(panel: LogPanel): void {
  const { id, contentId, stream, isSmall } = panel;
  // The caller must have made sure that the element exists.
  const content = document.getElementById(contentId)!;
  const wanted = field(`${id}Filter`)?.value || defaultFilter;
  // Without a search field the words are empty, and every message includes an empty text.
  const words = field(`${id}Search`)?.value.toLowerCase() ?? '';
  const entries = linesOf(stream).filter(
    ({ level, message }) => suits(level, wanted) && message.toLowerCase().includes(words),
  );
  document.getElementById(`${id}Count`)!.textContent = String(entries.length);
  drawInPlace(
    content,
    entries.length > 0
      ? repeat(
          entries,
          (entry) => entry,
          (entry) => logLine(entry, isSmall),
        )
      : html`<p class="log-empty">No ${stream} logs${isSmall ? '' : ' to display'}</p>`,
  );
  // Someone is reading further up: the lines are renewed, but the scroll position is not touched.
  if (readPanels.has(id)) return;
  const showEnd = () => {
    content.scrollTop = content.scrollHeight;
  };
  showEnd();
  // Lines take their real height when they come into sight.
  requestAnimationFrame(showEnd);
}

/** Whoever has scrolled up is reading, until they are back at the end. */
function noteReading(id: string, event: Event): void {
  // Read before the frame, since currentTarget is null once the event has been handled. The wait
  // is needed because the scrolling that the event causes may not have happened yet.
  const content = event.currentTarget as HTMLElement;
  requestAnimationFrame(() => {
    // Half a panel's height counts as still at the end. With 2000 of content in a panel of 400,
    // the last position is 1600, and from 1400 on the panel follows new lines again.
    const isAtEnd = content.scrollTop + content.clientHeight * 1.5 >= content.scrollHeight;
    if (isAtEnd) readPanels.delete(id);
    else readPanels.add(id);
  });
}

/**
 * 'warnings' takes in errors too: everything but 'info'. Any other value has to match the level
 * exactly.
 */
function suits(level: LogEntry['level'], wanted: string): boolean {
  return wanted === 'all' || wanted === level || (wanted === 'warnings' && level !== 'info');
}

const levelIcons: Record<LogEntry['level'], IconName> = { info: 'info', warn: 'warning', error: 'close' };

function logLine({ timestamp, level, message }: LogEntry, isSmall: boolean): TemplateResult {
  const time = isSmall
    ? new Date(timestamp).toLocaleTimeString('en-US', { hour12: false })
    : new Date(timestamp).toLocaleTimeString();
  // Cut for display only: 201 characters become 200 and three dots, while copies and downloads
  // carry the whole message.
  const text =
    isSmall && message.length > longestSmallMessage ? `${message.slice(0, longestSmallMessage)}...` : message;
  return html`<div class="log-line log-${level}"><time>${time}</time>${icon(levelIcons[level])}<span>${text}</span></div>`;
}

/** A panel's head and its lines. */
export function panelTemplate({ id, contentId, stream, isSmall }: LogPanel, more?: TemplateResult): TemplateResult {
  const name = stream === 'server' ? 'Server logs' : 'Browser logs';
  // The ids formed here are those that render looks up. Reading is noticed from wheel, pointer,
  // key and touch rather than from the scroll event, which the panel's own jump to the end would
  // set off as well.
  return html`<div class="log-head"><strong>${name}</strong><span class="badge" id="${id}Count">0</span>${more}
      <span class="spacer"></span>
      <select class="form-select" id="${id}Filter" aria-label="Level of the ${stream} logs" @change=${renderPanels}>
        <option value="all">All</option><option value="warnings">Warnings and errors</option>
        <option value="error">Errors</option></select>
      ${
        isSmall
          ? null
          : html`<input type="search" class="form-input" id="${id}Search" placeholder="Search"
              aria-label="Search the ${stream} logs" @input=${renderPanels}>`
      }</div>
    <div class="log-lines" id=${contentId} tabindex="0" role="log" aria-label=${name} aria-live="off"
      @wheel=${(event: Event) => noteReading(id, event)} @pointerup=${(event: Event) => noteReading(id, event)}
      @keyup=${(event: Event) => noteReading(id, event)} @touchend=${(event: Event) => noteReading(id, event)}></div>`;
}

/**
 * Both the panels and the exported text get their lines here, the server's from the current array
 * in logViewer.
 */
function linesOf(stream: Stream): readonly LogEntry[] {
  return stream === 'server' ? logViewer.serverLogs : browserLogs;
}

/** All of a stream, whatever the panels' filters show. */
function asText(stream: Stream): string {
  return linesOf(stream)
    .map(
      ({ timestamp, level, message }) =>
        `[${new Date(timestamp).toLocaleString()}] [${level.toUpperCase()}] ${message}`,
    )
    .join('\n');
}

function allAsText(): string {
  return `=== SERVER LOGS ===\n${asText('server')}\n\n=== BROWSER LOGS ===\n${asText('browser')}`;
}

export const copyServerLogs = () => copy(asText('server'), 'Server logs');
export const copyBrowserLogs = () => copy(asText('browser'), 'Browser logs');
export const copyAllLogsToClipboard = () => copy(allAsText(), 'All logs');

async function copy(text: string, what: string): Promise<void> {
  // When copying does not succeed, the notice points to the download, which does not need the
  // clipboard.
  if (await copyText(text)) showNotice(`${what} copied to clipboard`, 'success');
  else showNotice('This browser keeps the clipboard closed here. Download the logs instead.', 'warning');
}

export function downloadAllLogs(): void {
  saveFile(new File([allAsText()], `corvanta-logs-${todayLocal()}.txt`, { type: 'text/plain' }));
  showNotice('Logs downloaded', 'success');
}
