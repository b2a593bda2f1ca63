import type { Page } from 'playwright-core';

export const setupTitle = 'Corvanta Pro - Database Setup';

/** A new database on this computer: leads to the look for PostgreSQL. */
export async function chooseThisComputer(setup: Page): Promise<void> {
  await setup.getByRole('button', { name: 'New Installation' }).click();
  await setup.getByRole('button', { name: 'Continue' }).click();
  await setup.getByRole('button', { name: 'This Computer' }).click();
  await setup.getByRole('button', { name: 'Continue' }).click();
}
