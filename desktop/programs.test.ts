import { equal, match } from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { runProgram } from './shell/programs.ts';
import { makeReleasedFolder } from './testing/shell.ts';

test('a program that can not be started is an answer, too', async () => {
  const installer = join(makeReleasedFolder(), 'installer');
  writeFileSync(installer, '', { mode: 0o600 });
  const { failure } = await runProgram(installer, [], { timeoutMs: 1000 });
  match(failure, /^Administrator rights are needed/);
  // Refused at once instead of by an event.
  equal((await runProgram('in\0valid', [], { timeoutMs: 1000 })).success, false);
});
