// Pieces of the page on their own: a script in a browser, without the main page around it.
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';

const root = join(import.meta.dirname, '..', '..');

/**
 * Loads a page with the shared styles and the TypeScript source. Its imports start at the repository's root
 * ('./app/frame/browser/picker.ts'); what the caller needs later it puts on `window`.
 */
export async function showComponent(page: Page, source: string): Promise<void> {
  const { outputFiles } = await build({
    stdin: { contents: `import './app/frame/browser/styles.css';\n${source}`, loader: 'ts', resolveDir: root },
    bundle: true,
    write: false,
    outdir: root,
    format: 'esm',
    target: 'es2022',
  });
  const contentOf = (extension: string) => outputFiles.find((file) => file.path.endsWith(extension))?.text ?? '';
  const serve = (path: string, contentType: string, body: string) =>
    page.route(path, (route) => route.fulfill({ contentType, body }));
  await serve('/component.js', 'text/javascript', contentOf('.js'));
  await serve('/component.css', 'text/css', contentOf('.css'));
  await serve(
    '/component',
    'text/html',
    `<!doctype html><meta charset="utf-8"><title>Component</title><link rel="stylesheet" href="/component.css">
     <body><main></main><script type="module" src="/component.js"></script></body>`,
  );
  await page.goto('/component');
}
