// The user's running timer, counting beside whatever the screen shows.

import { confirmDialog, promptUser } from '../../../frame/browser/dialogs.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { parseFigure } from '../../../frame/common/money.ts';
import type { ActiveTimer } from '../../common/time-entries.ts';
import { hoursChanged } from '../changes.ts';
import { showElapsed } from '../elapsed.ts';
import { timeTrackingData } from './time-tracking-data.ts';

/**
 * Keeps the widget of the running timer in step with the server and stops timers on request.
 * `checkActiveTimer` puts what it reads into `timeTrackingData.activeTimer`, from which the
 * display functions work. `stopTicking` ends the present count and does nothing until there is
 * one. Both ways of stopping go through `end`, which clears the timer and then announces the
 * changed hours.
 */
let stopTicking = () => {};

const part = (id: string) => document.getElementById(id);

/** Without an answer the timer on screen stays. */
export async function checkActiveTimer(): Promise<void> {
  try {
    const reading = request<{ activeTimers: ActiveTimer[] }>('GET', '/api/time-entries/timer/active');
    const answer = await latest(checkActiveTimer, reading);
    if (!answer) return;
    // Of several running timers the first in the answer is shown; an empty list gives null and
    // hides the widget.
    timeTrackingData.activeTimer = answer.activeTimers[0] ?? null;
    if (timeTrackingData.activeTimer) startTimerDisplay();
    else stopTimerDisplay();
  } catch (error) {
    console.warn('The running timer could not be read:', error);
  }
}

export function startTimerDisplay(): void {
  const { activeTimer } = timeTrackingData;
  const widget = part('activeTimerWidget');
  if (!widget || !activeTimer) return;
  part('activeTimerCustomer')!.textContent = activeTimer.customer_name || 'No customer';
  part('activeTimerDescription')!.textContent = activeTimer.description || 'No description';
  widget.classList.remove('hidden');
  updateTimerDisplay();
}

export function updateTimerDisplay(): void {
  const { activeTimer } = timeTrackingData;
  // Ends the former count first, or two would write into the same element.
  stopTicking();
  // Counts from the stored start, not from when the widget appeared: a timer begun 90,000 ms ago
  // starts at 90 seconds.
  if (activeTimer)
    stopTicking = showElapsed(part('activeTimerElapsed')!, (Date.now() - Date.parse(activeTimer.timer_start!)) / 1000);
}

export function stopTimerDisplay(): void {
  stopTicking();
  part('activeTimerWidget')?.classList.add('hidden');
}

/** Asks what an hour costs. Whoever dismisses the question still stops the timer. */
export async function stopActiveTimer(): Promise<void> {
  const { activeTimer } = timeTrackingData;
  if (!activeTimer) return;
  // The rate is decimal text; going through `Number` drops trailing zeros, so "85.00" is offered
  // as "85".
  const usual = activeTimer.hourly_rate === null ? '' : String(Number(activeTimer.hourly_rate));
  const typed = await promptUser('Enter hourly rate (optional):', usual, { title: 'Stop Timer', okLabel: 'Stop' });
  // The parsed figure is in ten-thousandths: 85.5 arrives as 855,000 and becomes 85.5 again. A
  // dismissed question, unreadable text and 0 all end as 0, and then no rate is sent.
  const rate = (parseFigure(typed ?? '') ?? 0) / 10_000;
  await end(
    `/api/time-entries/timer/${activeTimer.id}/stop`,
    { hourly_rate: rate > 0 ? rate : undefined },
    'stopping timer',
  );
}

export async function stopAllTimers(): Promise<void> {
  const message = 'This will stop ALL active timers. Are you sure?';
  if (await confirmDialog({ title: 'Stop all timers', message, confirmText: 'Stop all' }))
    await end('/api/time-entries/timer/stop-all', {}, 'stopping timers');
}

async function end(path: string, body: object, work: string): Promise<void> {
  try {
    const { message = 'Timer stopped successfully' } = await request('PUT', path, body);
    showNotice(message, 'success');
  } catch (error) {
    showFailure(error, '', `Error ${work}`);
    // The timer stays on screen, as it may well be running still.
    return;
  }
  timeTrackingData.activeTimer = null;
  stopTimerDisplay();
  await hoursChanged();
}
