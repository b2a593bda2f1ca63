import { after } from 'node:test';

const steps: (() => unknown)[] = [];

after(async () => {
  for (const step of steps.reverse()) await step();
});

/** Does the step when the tests of this file are over, the latest step first. */
export function releaseAfterTests(step: () => unknown): void {
  steps.push(step);
}
