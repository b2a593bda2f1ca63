// The entry of the installed program.

import { productBranding } from '../../../app/frame/common/branding.ts';
import { readSettings } from '../../settings.ts';
import { startShell } from '../../shell/shell.ts';
import { ElectronPlatform } from './electron-platform.ts';

/** Written in by the build. */
declare const packageSettings: Record<string, string>;

void startShell(new ElectronPlatform(), readSettings(productBranding.app.name, { ...packageSettings, ...process.env }));
