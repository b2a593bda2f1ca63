// The page's zoom. In the desktop window the shell applies and keeps it; in a browser the page zooms its own body.
import { callDesktop, hasDesktopOperation } from './desktop-bridge.ts';

const step = 0.1;
const smallest = 0.5;
const largest = 3;

let currentZoomFactor = 1;

export function zoomFactor(): number {
  return currentZoomFactor;
}

export function zoomIn(): Promise<void> {
  return zoomTo(Math.min(currentZoomFactor + step, largest));
}

export function zoomOut(): Promise<void> {
  return zoomTo(Math.max(currentZoomFactor - step, smallest));
}

/** Takes up the zoom that was kept from the last time. */
export async function initializeZoom(): Promise<void> {
  if (hasDesktopOperation('getZoomFactor')) {
    currentZoomFactor = (await callDesktop<number>('getZoomFactor')) || 1;
  } else {
    currentZoomFactor = Number(document.body.style.zoom) || 1;
  }
  showZoom();
}

async function zoomTo(factor: number): Promise<void> {
  if (hasDesktopOperation('setZoomFactor')) {
    const answer = await callDesktop<{ success?: boolean; zoomFactor?: number }>('setZoomFactor', factor);
    if (!answer?.success) return;
    currentZoomFactor = answer.zoomFactor ?? factor;
  } else {
    document.body.style.zoom = String(factor);
    currentZoomFactor = factor;
  }
  showZoom();
}

function showZoom(): void {
  const display = document.getElementById('zoomLevel');
  if (display) display.textContent = `${Math.round(currentZoomFactor * 100)}%`;
}
