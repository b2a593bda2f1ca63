/*
 * Checks how one page is read into an article, and that a folder without usable articles gives
 * null instead of an empty file.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { buildAgentKnowledge, readArticle } from './agent-knowledge.ts';
import { makeTestFolder } from './testing/folder.ts';

test('help pages become readable text, and nothing found builds nothing', () => {
  const page = `<title>Pay &amp; print</title><nav>Home</nav><main><h1>Pay</h1><h2>Print</h2>
    <p>Tick <b>Print Later</b>.</p><footer>Imprint</footer></main>`;
  assert.partialDeepStrictEqual(readArticle('pay.html', page), {
    id: 'pay-print',
    title: 'Pay & print',
    content: 'Pay\n## Print\nTick Print Later.',
  });
  const folder = makeTestFolder();
  assert.equal(buildAgentKnowledge(folder), null);
  // "Soon." has 5 characters where an article needs 40, so now a file is found but no article is
  // left.
  writeFileSync(join(folder, 'short.html'), '<p>Soon.</p>');
  assert.equal(buildAgentKnowledge(folder), null);
  assert.ok(JSON.parse(buildAgentKnowledge()!).articleCount > 50);
});
