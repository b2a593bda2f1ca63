// The entry of the installed program.

import { app, dialog } from 'electron';
import { productBranding } from '../../../app/frame/common/branding.ts';
import { readSettings } from '../../settings.ts';
import { messageOf } from '../../shell/secrets.ts';
import { startShell } from '../../shell/shell.ts';
import { ElectronPlatform } from './electron-platform.ts';

/** Written in by the build. */
declare const packageSettings: Record<string, string>;

const { name } = productBranding.app;

startShell(new ElectronPlatform(), readSettings(name, { ...packageSettings, ...process.env })).catch((error) => {
  dialog.showErrorBox(name, `The program could not start:\n\n${messageOf(error)}`);
  app.quit();
});
