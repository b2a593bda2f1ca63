// The dashboard's line on how fast the books are. It never runs the check itself.
import { draw, html } from '../../../frame/browser/draw.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { request } from '../../../frame/browser/request.ts';
import { booksKey } from '../../../frame/browser/requests/remote-client.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { FileHealth, LightHealth } from '../../common/health.ts';
import '../support-styles.ts';

export const STATUS: Record<string, { word: string; look: string }> = {
  green: { word: 'Fast', look: 'status-paid' },
  yellow: { word: 'Getting slow', look: 'status-soon' },
  red: { word: 'Slow', look: 'status-overdue' },
};

export const fmtInt = (count: number) => formatNumber(count, 0);
export const headlineSpeed = ({ probes }: FileHealth) => `slowest answer ${fmtInt(probes[0]!.ms)} ms`;

/** For the rest of the browser session, by company. */
const cacheKey = () => `fileHealth:${booksKey()}`;

export function cacheResult(health: FileHealth): void {
  try {
    sessionStorage.setItem(cacheKey(), JSON.stringify(health));
  } catch {
    // The next look costs a request.
  }
}

function readCache(): FileHealth | null {
  try {
    return JSON.parse(sessionStorage.getItem(cacheKey()) ?? 'null');
  } catch {
    return null;
  }
}

export function showSpeedSettings(container: HTMLElement): void {
  draw(
    container,
    html`<div class="setting"><span><strong>How fast these books answer</strong>
      <p>Times the screens that are opened most. Nothing is changed.</p></span>
      <button type="button" class="btn" @click=${() => showContent('file-health')}>Check</button></div>`,
  );
}

export async function loadFileHealthCard(): Promise<void> {
  if (!document.getElementById('fileHealthCard')) return;
  const cached = readCache();
  if (cached?.counts && cached.overall) return renderCard(cached);
  const sizes = await request<LightHealth>('GET', '/api/file-health?light=1').catch(() => null);
  if (!sizes) return;
  const { counts, totals } = sizes;
  const count = Math.max(counts?.transactions ?? 0, totals?.transactions ?? 0);
  const files = totals.companies > 1 ? ` across ${fmtInt(totals.companies)} company files` : '';
  const subtitle = `${fmtInt(count)} transactions tracked${files} — run a quick check`;
  drawCard(count, 'Speed Stats', subtitle, 'View stats');
}

export function renderCard(health: FileHealth): void {
  const { word, look } = STATUS[health.overall] ?? STATUS.green!;
  const { transactions } = health.counts;
  const more = health.overall === 'green' ? headlineSpeed(health) : 'see details';
  const title = html`Speed Stats: <span class="status ${look}">${word}</span>`;
  drawCard(transactions, title, `${fmtInt(transactions)} transactions · ${more}`, 'View details');
}

function drawCard(count: number, title: unknown, subtitle: string, callToAction: string): void {
  const card = document.getElementById('fileHealthCard');
  if (!card) return;
  card.classList.toggle('hidden', count === 0);
  draw(
    card,
    html`<header><h2>${title}</h2>
        <button type="button" class="btn-link" @click=${() => showContent('file-health')}>${callToAction}</button></header>
      <p class="text-muted">${subtitle}</p>`,
  );
}
