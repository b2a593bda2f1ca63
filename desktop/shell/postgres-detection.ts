// Finds out whether PostgreSQL is installed on this computer, and whether it runs.

import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Answer, PostgresDetection } from '../bridge.ts';
import type { Platform } from '../platform/platform.ts';
import type { ShellSettings } from '../settings.ts';
import type { Log } from './log.ts';
import { runProgram } from './programs.ts';
import { maskSecrets, messageOf } from './secrets.ts';

/**
 * One version folder: `version` is the folder's own name, such as "16", and `binPath` its `bin`
 * subfolder.
 */
interface InstallationFolder {
  version: string;
  binPath: string;
}

/**
 * Three sources feed the answer of `detect()`: version folders on disk, the Windows service list,
 * and `pg_isready` as a last resort. The instance also remembers the service names it found, so
 * `startService()` refuses a name until a `detect()` on the same instance has listed it.
 */
export class PostgresDetector {
  #platform: Pick<Platform, 'system' | 'folders'>;
  #settings: ShellSettings;
  #log: Log;
  /** Only these may be started: the name comes back from a page. */
  #listedServices = new Set<string>();

  constructor(platform: Pick<Platform, 'system' | 'folders'>, settings: ShellSettings, log: Log) {
    this.#platform = platform;
    this.#settings = settings;
    this.#log = log;
  }

  /**
   * Doesn't fail when a step throws: the error is logged, and the answer holds what was filled in
   * up to then.
   */
  async detect(): Promise<PostgresDetection> {
    const found: PostgresDetection = {
      installed: false,
      version: null,
      serviceName: null,
      binPath: null,
      serviceRunning: false,
      staleInstall: false,
      canInstall: this.#platform.system === 'win32',
    };
    try {
      const { complete, leftover } = this.#findFolders();
      // Copies `version` and `binPath`; with neither folder both stay null. If just a 15/bin
      // without executables exists, the answer is version "15", `installed` false and
      // `staleInstall` true.
      Object.assign(found, complete ?? leftover, { installed: !!complete, staleInstall: !complete && !!leftover });
      const service = await this.#findService();
      if (service) {
        found.serviceName = service.name;
        found.serviceRunning = service.isRunning;
        // A service can outlive an uninstall, so beside leftovers it proves nothing.
        if (!found.staleInstall && service.isRunning) found.installed = true;
      }
      // Covers a server that no service accounts for, as on systems other than Windows. It needs a
      // complete folder, because the probe program lies in there.
      if (complete && !found.serviceRunning) found.serviceRunning = await this.#acceptsConnections(complete.binPath);
    } catch (error) {
      this.#log.write(`PostgreSQL detection error: ${messageOf(error)}`);
    }
    this.#log.write(`PostgreSQL detection result: ${JSON.stringify(found)}`);
    return found;
  }

  /** A complete installation wins over what an uninstall left behind, even of a higher version. */
  #findFolders(): { complete?: InstallationFolder; leftover?: InstallationFolder } {
    let leftover: InstallationFolder | undefined;
    // With 17 left over and 16 complete, the loop passes 17 and returns 16. With leftovers alone,
    // the first one met is kept.
    for (const folder of this.#versionFolders()) {
      if (['postgres', 'psql'].some((name) => existsSync(join(folder.binPath, this.#program(name))))) {
        this.#log.write(`Found PostgreSQL ${folder.version} at ${folder.binPath}`);
        return { complete: folder };
      }
      if (leftover) continue;
      leftover = folder;
      this.#log.write(`Found stale PostgreSQL folder ${folder.binPath} (missing executables), continuing search...`);
    }
    return { leftover };
  }

  /** The highest version first, one place after the other. */
  #versionFolders(): InstallationFolder[] {
    return this.#platform.folders.postgres.flatMap((base) => {
      try {
        // Only names made of digits count: "16" passes, "9.6" and "data" don't.
        const versions = existsSync(base) ? readdirSync(base).filter((name) => /^\d+$/.test(name)) : [];
        // Compares as numbers, since as text "9" would rank above "16". A version without a `bin`
        // folder is dropped and doesn't even count as a leftover.
        return versions
          .sort((left, right) => Number(right) - Number(left))
          .map((version) => ({ version, binPath: join(base, version, 'bin') }))
          .filter(({ binPath }) => existsSync(binPath));
      } catch (error) {
        // Caught for each base, so that one unreadable place doesn't end the search in the others.
        this.#log.write(`Error checking PostgreSQL path ${base}: ${messageOf(error)}`);
        return [];
      }
    });
  }

  #program(name: string): string {
    return this.#platform.system === 'win32' ? `${name}.exe` : name;
  }

  /** The first PostgreSQL service that Windows lists. */
  async #findService(): Promise<{ name: string; isRunning: boolean } | null> {
    if (this.#platform.system !== 'win32') return null;
    // Without `state= all`, `sc` leaves out stopped services, and a stopped one must be found to
    // be started.
    const { success, output } = await runProgram('sc', ['query', 'state=', 'all'], { timeoutMs: 30_000 });
    if (!success) return null;
    const lines = output.split(/\r?\n/);
    const first = lines.findIndex((line) => /service_name.*postgresql/i.test(line));
    if (first < 0) return null;
    // Turns "SERVICE_NAME: postgresql-x64-16" into "postgresql-x64-16".
    const name = lines[first].replace(/^.*service_name:\s*/i, '').trim();
    // The state stands a few lines below the name. Looking at five lines only keeps the state of
    // the next service out.
    const isRunning = lines.slice(first + 1, first + 6).some((line) => line.includes('RUNNING'));
    this.#listedServices.add(name);
    this.#log.write(`Found PostgreSQL service: ${name}, running: ${isRunning}`);
    return { name, isRunning };
  }

  async #acceptsConnections(binPath: string): Promise<boolean> {
    const probe = join(binPath, this.#program('pg_isready'));
    if (!existsSync(probe)) return false;
    // Asks on the configured port only; a server that listens on another one counts as not
    // running.
    const address = ['-h', 'localhost', '-p', String(this.#settings.postgresPort)];
    const { success, output } = await runProgram(probe, address, { timeoutMs: 5000 });
    const isReady = success && output.includes('accepting connections');
    this.#log.write(`pg_isready result: ${isReady}`);
    return isReady;
  }

  async startService(name: unknown): Promise<Answer & { message?: string }> {
    if (typeof name !== 'string' || !name) return { success: false, error: 'No service name provided' };
    if (!this.#listedServices.has(name)) return { success: false, error: `${name} is no PostgreSQL service` };
    this.#log.write(`Starting PostgreSQL service: ${name}`);
    const { success, errorOutput, failure } = await runProgram('net', ['start', name], { timeoutMs: 30_000 });
    if (success) {
      this.#log.write('PostgreSQL service started successfully');
      return { success: true, message: 'Service started' };
    }
    // `net start` fails for a service that runs already, but the caller has what it wanted.
    if (errorOutput.includes('already been started')) return { success: true, message: 'Service already running' };
    // This text goes to the caller as well as to the log, so it is masked here already. When the
    // program printed no error, `failure` stands in.
    const error = errorOutput.trim() ? maskSecrets(errorOutput.trim()) : failure;
    this.#log.write(`Failed to start service: ${error}`);
    return { success: false, error };
  }
}
