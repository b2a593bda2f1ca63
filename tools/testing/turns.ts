// Runs with browser tests take turns on a machine: more of them at once would only let each other's time limits pass.
import { createServer } from 'node:net';
import { setTimeout } from 'node:timers/promises';

/** A turn is a port that is listened on: the system takes it back however a run ends. */
const turns = [39_401, 39_402];

/** Waits for a free turn. Answers the function that ends it. */
export async function takeTurn(): Promise<() => void> {
  for (let isToldOf = false; ; await setTimeout(500)) {
    for (const port of turns) {
      const end = await listen(port);
      if (end) return end;
    }
    if (!isToldOf) console.log('Other runs use the browser: waiting for a turn …');
    isToldOf = true;
  }
}

function listen(port: number): Promise<(() => void) | null> {
  return new Promise((resolve) => {
    const turn = createServer().unref();
    turn.once('error', () => resolve(null));
    turn.listen(port, '127.0.0.1', () => resolve(() => turn.close()));
  });
}
