import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { productBranding } from '../../../app/frame/common/branding.ts';
import { buildShellPages } from '../../build-pages.ts';
import { readSettings, type ShellSettings } from '../../settings.ts';
import type { Folders } from '../platform.ts';
import { type ChromiumOptions, ChromiumPlatform } from './chromium-platform.ts';

const root = join(import.meta.dirname, '../../..');

export interface SourceProgram {
  platform: ChromiumPlatform;
  settings: ShellSettings;
}

export type SourceOptions = Partial<Omit<ChromiumOptions, 'folders'>> & { folders?: Partial<Folders> };

/** The desktop program as it lies in the repository: nothing has to be packaged. All its data are in one folder. */
export async function prepareSourceProgram(
  data: string,
  options: SourceOptions & Pick<ChromiumOptions, 'browser' | 'headless'>,
): Promise<SourceProgram> {
  const pages = join(data, 'pages');
  await buildShellPages(pages);
  const folders = {
    userData: join(data, 'user'),
    sharedData: join(data, 'shared'),
    temporary: join(data, 'temporary'),
    postgres: ['/usr/lib/postgresql', '/Library/PostgreSQL'],
    firefox: ['/usr/bin/firefox', '/Applications/Firefox.app/Contents/MacOS/firefox'],
    ...options.folders,
  };
  mkdirSync(folders.userData, { recursive: true });
  mkdirSync(folders.temporary, { recursive: true });
  const program = {
    folder: join(root, 'app'),
    resources: root,
    isPacked: false,
    runtime: process.execPath,
    runtimeEnvironment: {},
    pages,
  };
  return {
    platform: new ChromiumPlatform({ version: '0.1.0', program, ...options, folders }),
    settings: { ...readSettings(productBranding.app.name, process.env), serverScript: 'main.ts' },
  };
}
