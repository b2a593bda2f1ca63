import { rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';

/** One instance for each data folder. A second one finds the first at its socket, which tells that one of the start. */
export class InstanceLock {
  #socket: string;
  #server: Server | null = null;
  onSecondStart = () => {};

  constructor(folder: string) {
    this.#socket = join(folder, 'instance.sock');
  }

  async take(): Promise<boolean> {
    if (await this.#reachFirstInstance()) return false;
    // Left behind by a run that was killed.
    rmSync(this.#socket, { force: true });
    const server = createServer((connection) => {
      connection.on('error', () => {}).end();
      this.onSecondStart();
    });
    this.#server = server;
    return new Promise((resolve, reject) => {
      server.once('error', reject).listen(this.#socket, () => resolve(true));
    });
  }

  #reachFirstInstance(): Promise<boolean> {
    return new Promise((resolve) => {
      const connection = connect(this.#socket, () => {
        connection.destroy();
        resolve(true);
      });
      connection.once('error', () => resolve(false));
    });
  }

  async release(): Promise<void> {
    this.#server?.close();
  }
}
