// Loaded before each test file: a server, timer or connection that its tests leave open would keep the run waiting for
// ever. This ends the file as failed and says what was left.
import { after } from 'node:test';

const patienceMs = 60_000;

// The runner itself loads this too; only its children run tests.
if (process.env.NODE_TEST_CONTEXT) {
  after(() => {
    setTimeout(() => {
      console.error(`Left open after the tests: ${process.getActiveResourcesInfo().join(', ')}`);
      process.exit(1);
    }, patienceMs).unref();
  });
}
