// Whether reports of errors may leave the page. Without the user's word they don't.
import { readStored, writeStored } from '../storage.ts';

const enabledKey = 'autoBugReportEnabled';
const askedKey = 'autoBugReportPromptShown';

export const autoBugReporter = { enabled: readStored(enabledKey) === 'true' };

export const wasAskedForConsent = (): boolean => readStored(askedKey) !== null;

export function storeConsent(agrees: boolean): void {
  writeStored(enabledKey, String(agrees));
  writeStored(askedKey, 'true');
  autoBugReporter.enabled = agrees;
}
