import { setTimeout } from 'node:timers/promises';
import { SingleWindow } from './single-window.ts';

const fadeStepMs = 30;

/** Says what the program is doing while there is no other window to look at. */
export class SplashWindow extends SingleWindow {
  async open(text: string): Promise<void> {
    const { platform, settings } = this.shell;
    const title = settings.applicationName;
    const window = await platform.openWindow({ title, width: 420, height: 260, resizable: false, frameless: true });
    this.window = window;
    await this.say(text);
  }

  /** Replaces the text while the window is there. */
  async say(text: string): Promise<void> {
    const content = new URLSearchParams({ name: this.shell.settings.applicationName, text });
    await this.current?.load(`${this.shell.page('splash.html')}?${content}`);
  }

  /** Fades out within a third of a second. */
  async close(): Promise<void> {
    const window = this.current;
    if (!window) return;
    this.window = null;
    this.shell.log.write('Closing splash screen');
    for (let tenths = 9; tenths > 0 && !window.isDestroyed; tenths--) {
      window.setOpacity(tenths / 10);
      await setTimeout(fadeStepMs);
    }
    if (!window.isDestroyed) await window.close();
  }
}
