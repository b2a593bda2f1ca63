import type { ShellWindow } from '../platform/platform.ts';
import type { Shell } from './shell.ts';

/** A window that the program has once at most. */
export abstract class SingleWindow {
  protected readonly shell: Shell;
  protected window: ShellWindow | null = null;

  constructor(shell: Shell) {
    this.shell = shell;
  }

  /** Null when it was never opened, or the user has closed it. */
  get current(): ShellWindow | null {
    return this.window?.isDestroyed ? null : this.window;
  }
}
