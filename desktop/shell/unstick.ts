// A window can freeze while its program runs on: it stops painting, or stops taking clicks. Moving its edge by a pixel,
// or minimising and restoring it, brings it back.

import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { UnstickAnswer } from '../bridge.ts';
import type { ShellWindow } from '../platform/platform.ts';
import { readJsonFile, replaceFile } from './files.ts';
import { messageOf } from './secrets.ts';
import type { Shell } from './shell.ts';

/** A second request this soon means that the gentle attempt did not help. */
const escalationMs = 6000;
/**
 * Counted from the last preventive nudge that was begun; refused requests don't extend it.
 */
const preventiveGapMs = 10_000;
const nudgeMs = 50;
const minimizedMs = 60;
const hotkeyNoticeMs = 400;

/**
 * Three ways in share one choice of window: `recover` for a stall that was noticed, `prevent` as a
 * precaution, `rescue` for the hotkey. The first two obey the stored setting and answer with a
 * result; the last ignores it. Errors of the window calls end in the log and don't reach the
 * caller.
 */
export class Unstick {
  #shell: Shell;
  #file: string;
  /**
   * Time of the last `recover` that the setting let through, null before the first. `rescue` reads
   * it to tell whether an automatic attempt came before the hotkey, but doesn't change it.
   */
  #lastRequest: number | null = null;
  #lastPreventiveNudge: number | null = null;

  constructor(shell: Shell) {
    this.#shell = shell;
    this.#file = join(shell.platform.folders.userData, 'anti-freeze.json');
  }

  /** Recovery is on unless the user switched it off. */
  isEnabled(): boolean {
    try {
      // Only a stored `false` switches recovery off. A missing field or an unreadable file leaves
      // it on.
      return readJsonFile(this.#file)?.enabled !== false;
    } catch (error) {
      this.#shell.log.write(`Failed to load auto-unstick prefs: ${messageOf(error)}`);
      return true;
    }
  }

  setEnabled(enabled: boolean): void {
    replaceFile(this.#file, JSON.stringify({ enabled }));
  }

  /** The page's watchdog noticed that the page stands still. */
  async recover(stallMs: unknown): Promise<UnstickAnswer> {
    if (!this.isEnabled()) return { done: false, reason: 'disabled' };
    const now = Date.now();
    // Each request moves the mark, so the span runs from the previous one: requests at 0, 5000 and
    // 10 000 ms give gentle, escalated, escalated. One exactly 6000 ms after the last is gentle
    // again.
    const escalated = this.#lastRequest !== null && now - this.#lastRequest < escalationMs;
    this.#lastRequest = now;
    const stall = typeof stallMs === 'number' ? Math.round(stallMs) : '?';
    const attempt = escalated ? 'escalating, the prior attempt did not clear it' : 'first attempt';
    this.#shell.log.write(`Page stalled for ${stall} ms - ${attempt}`);
    await this.#unstick(escalated);
    // `done` means that the setting let the attempt through, not that it worked: `#unstick` also
    // returns normally without a window or after a failure that it logged.
    return { done: true, escalated };
  }

  async #unstick(escalated: boolean): Promise<void> {
    const window = this.#target();
    if (!window) return;
    const { log } = this.#shell;
    try {
      // A maximised window can't be resized.
      const { isMaximized } = await window.state();
      if (escalated || isMaximized) {
        log.write(`Auto-unstick: minimize/restore (${escalated ? 'escalated' : 'maximized'})`);
        await minimizeAndRestore(window);
      } else {
        log.write('Auto-unstick: 1px nudge (gentle, first attempt)');
        await nudge(window);
        if (!window.isDestroyed) await window.focus();
      }
    } catch (error) {
      log.write(`Auto-unstick failed: ${messageOf(error)}`);
    }
  }

  /** After many changes at once the page asks for a nudge before anything freezes. Never minimises. */
  async prevent(context: unknown): Promise<UnstickAnswer> {
    if (!this.isEnabled()) return { done: false, reason: 'disabled' };
    const now = Date.now();
    if (this.#lastPreventiveNudge !== null && now - this.#lastPreventiveNudge < preventiveGapMs) {
      return { done: false, reason: 'rate-limited' };
    }
    const window = this.#target();
    if (!window) return { done: false, reason: 'no-window' };
    try {
      const { isVisible, isMinimized, isMaximized } = await window.state();
      if (!isVisible || isMinimized) return { done: false, reason: 'not-visible' };
      // Set only now, so a request refused for a hidden window doesn't use up the gap, while a
      // nudge that fails does.
      this.#lastPreventiveNudge = now;
      const occasion = String(context ?? 'unknown').slice(0, 80);
      this.#shell.log.write(`Preventive hit-test nudge (context: ${occasion})`);
      await (isMaximized ? window.focus() : nudge(window));
      return { done: true };
    } catch (error) {
      this.#shell.log.write(`Preventive hit-test nudge failed: ${messageOf(error)}`);
      return { done: false, reason: 'error' };
    }
  }

  registerHotkey(): void {
    const run = () => this.#shell.inBackground(this.rescue());
    const isRegistered = this.#shell.platform.registerHotkey({ keys: ['u'], control: true, shift: true, run });
    if (!isRegistered) this.#shell.log.write('Another program holds the unstick hotkey');
  }

  /** The user pressed the hotkey: it acts at once, whatever the setting, and the page reports that it was needed. */
  async rescue(): Promise<void> {
    const window = this.#target();
    if (!window) return;
    const msSinceAutoUnstick = this.#lastRequest === null ? null : Date.now() - this.#lastRequest;
    const history =
      msSinceAutoUnstick === null
        ? 'no automatic unstick in this run, likely a click freeze'
        : `the automatic unstick ${msSinceAutoUnstick} ms ago did not clear the freeze`;
    this.#shell.log.write(`Unstick hotkey pressed (${history}) - minimize/restore`);
    // Started before the minimising, so the 400 ms include the 60 ms pause instead of adding to
    // it.
    const notice = setTimeout(hotkeyNoticeMs);
    try {
      await minimizeAndRestore(window);
      await notice;
      if (window.isDestroyed) return;
      await window.notify('onFreezeHotkeyUsed', { hitTestClass: msSinceAutoUnstick === null, msSinceAutoUnstick });
    } catch (error) {
      this.#shell.log.write(`Unstick hotkey failed: ${messageOf(error)}`);
    }
  }

  /**
   * Takes the main window first, then setup, then splash, so a window further down is touched only
   * when those before it are null.
   */
  #target(): ShellWindow | null {
    return this.#shell.mainWindow.current ?? this.#shell.setup.current ?? this.#shell.splash.current;
  }
}

/**
 * The window may be closed during the pause; then this ends quietly. Errors pass to the caller,
 * which logs them.
 */
async function minimizeAndRestore(window: ShellWindow): Promise<void> {
  await window.minimize();
  await setTimeout(minimizedMs);
  if (window.isDestroyed) return;
  await window.restore();
  await window.focus();
}

/**
 * The old bounds are read first and put back at the end: a height of 700 becomes 701 for 50 ms,
 * then 700 again. Callers keep maximised windows away from here.
 */
async function nudge(window: ShellWindow): Promise<void> {
  const { bounds } = await window.state();
  await window.setBounds({ ...bounds, height: bounds.height + 1 });
  await setTimeout(nudgeMs);
  if (!window.isDestroyed) await window.setBounds(bounds);
}
