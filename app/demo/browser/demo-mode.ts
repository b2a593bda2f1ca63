// What other pages' code asks about the demo.
import { demoStatus, detectDemo, isBlockedInDemo } from './demo-status.ts';

export const DemoMode = {
  detected: detectDemo(),
  isDemoMode: () => demoStatus.demoMode,
  /** Shows the notice about the demo for such an answer. False for any other one. */
  async handleDemoBlocked(answer: unknown): Promise<boolean> {
    if (!isBlockedInDemo(answer)) return false;
    (await import('./demo-visit.ts')).explainBlocked(answer);
    return true;
  },
};
