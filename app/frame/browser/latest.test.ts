/*
 * Settles promises by hand, out of the order in which they were asked for, to show that `latest`
 * and `askFor` deliver just the newest answer about one subject.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askFor, latest } from './latest.ts';

test('of several answers about a subject only the one asked for last arrives, whatever became of the others', async () => {
  const modal = {};
  const [late, failed, steps, last] = [0, 1, 2, 3].map(() => Promise.withResolvers<string>());
  const answers = [latest(modal, late!.promise), latest(modal, failed!.promise)];
  const asking = askFor(modal);
  answers.push(asking.answer(steps!.promise));
  steps!.resolve('first step');
  assert.equal(await answers[2], 'first step');
  answers.push(latest(modal, last!.promise), latest({}, Promise.resolve('elsewhere')));
  last!.resolve('last');
  late!.resolve('late');
  failed!.reject(new Error('Bill not found'));
  assert.deepEqual(await Promise.all(answers), [undefined, undefined, 'first step', 'last', 'elsewhere']);
  // The last `latest` about `modal` has overtaken `asking`, so this failure becomes undefined. The
  // next call is itself the newest, so its failure must still reach the caller.
  assert.equal(await asking.answer(Promise.reject(new Error('The second step failed'))), undefined);
  await assert.rejects(latest(modal, Promise.reject(new Error('Bill not found'))), /Bill not found/);
});
