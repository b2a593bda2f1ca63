import type { Page } from 'playwright-core';
import { openBrowser } from './browser.ts';
import { showComponent } from './show-component.ts';

/** Opens a page for a test that holds nothing but what the source puts there; see `showComponent`. */
export async function openComponent(source: string): Promise<Page> {
  const { page } = await openBrowser();
  await showComponent(page, source);
  return page;
}
