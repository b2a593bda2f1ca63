import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { openPage } from './page.ts';
import { releaseAfterTests } from './release.ts';
import { showComponent } from './show-component.ts';

/** Opens a page for a test that holds nothing but what the source puts there; see `showComponent`. */
export async function openComponent(source: string): Promise<Page> {
  const page = await openPage(await startEmptyServer());
  await showComponent(page, source);
  return page;
}

/** Has nothing: the real one would take seconds to start, and the tests answer for it themselves. */
async function startEmptyServer(): Promise<string> {
  const server = createServer((_request, response) => void response.writeHead(404).end());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  releaseAfterTests(() => server.close().closeAllConnections());
  return `http://localhost:${(server.address() as AddressInfo).port}`;
}
