// The open company's settings for printing checks, read once for all who print.
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { amountLine } from '../../common/amount-words.ts';
import type { CheckPositions, CheckPrintSettings } from '../../common/print-settings.ts';

export type LoadedSettings = CheckPrintSettings & { defaults: CheckPositions };

let checkPrintSettings: LoadedSettings | null = null;

publishValue('checkPrintSettings', () => checkPrintSettings);
onCompanyChanged(() => {
  checkPrintSettings = null;
});

/** As they were last read; null before the first time. */
export const currentCheckSettings = (): LoadedSettings | null => checkPrintSettings;

/** An amount in words as checks show it. Before the settings are there it stays as it is. */
export const applyCheckAmountFill = (words: string): string =>
  checkPrintSettings ? amountLine(checkPrintSettings, words) : words;

export async function readCheckSettings(): Promise<LoadedSettings> {
  const settings = await request<LoadedSettings>('GET', '/api/check-print-settings');
  checkPrintSettings = settings;
  return settings;
}

/**
 * For screens that may print soon: somebody else may have changed the settings since they were read. What fails now is said
 * when they print.
 */
export async function prepareCheckSettings(): Promise<void> {
  try {
    await readCheckSettings();
  } catch (error) {
    console.warn('The settings for printing checks could not be read:', error);
  }
}
