// Whether this is the hosted demo, as the server says. Without an answer it is an ordinary installation.
import { publishValue } from '../../frame/browser/publish.ts';
import { originalFetch } from '../../frame/browser/request.ts';

interface DemoStatus {
  demoMode: boolean;
  username?: string | null;
  password?: string | null;
  downloadUrl?: string | null;
}

/** What the server answers where something would leave the demo. */
export interface BlockedAnswer {
  demoBlocked: true;
  feature: string;
  message: string;
}

export const isBlockedInDemo = (answer: any): answer is BlockedAnswer => answer?.demoBlocked === true;

export let demoStatus: DemoStatus = { demoMode: false };
publishValue('DEMO_MODE', () => demoStatus.demoMode);

export async function detectDemo(): Promise<boolean> {
  try {
    const answer = await originalFetch('/api/demo-status');
    if (answer.ok) demoStatus = await answer.json();
  } catch {
    // Nothing tells a visitor of the demo from anybody else then.
  }
  return demoStatus.demoMode;
}
