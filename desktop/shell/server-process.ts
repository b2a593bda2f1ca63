// The API server: a child process of the shell that serves every page.

import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { connect } from 'node:net';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { databaseWaitMark, startProblemMark, takenPort } from '../../app/frame/common/start-problems.ts';
import type { ProgramFiles } from '../platform/platform.ts';
import { serverAddress } from '../settings.ts';
import { maskSecrets, messageOf } from './secrets.ts';
import { ServerRecord } from './server-record.ts';
import type { Shell } from './shell.ts';

const busyPortRetries = 3;
const retryDelayMs = 2000;
const probeAttempts = 20;
const endingMs = 2000;
/** Windows takes seconds to say that nobody listens; whoever does answers at once. */
const portProbeMs = 300;

export class ServerProcess {
  #shell: Shell;
  #record: ServerRecord;
  #child: ChildProcess | null = null;
  #isStarting = false;
  #hasStarted = false;
  #retries = 0;
  #isWaitingForPort = false;
  /** Children that found the port taken. Their end is no news to the user. */
  #refusedByPort = new WeakSet<ChildProcess>();
  /** Children that the shell ended itself. */
  #stopped = new WeakSet<ChildProcess>();
  /**
   * Why the last start failed, in a sentence for the user. Whoever waits for the server shows it: the setup, the error
   * page or the box of a second start.
   */
  problem: string | null = null;
  /** What the server last complained about, where it didn't say what that means for its start. */
  lastError: string | null = null;

  constructor(shell: Shell) {
    this.#shell = shell;
    this.#record = new ServerRecord(shell.platform.folders.userData, shell.log);
  }

  get isRunning(): boolean {
    return this.#child !== null;
  }

  /** It has said that it listens, and has not ended since. */
  get isServing(): boolean {
    return this.#hasStarted;
  }

  /** It runs, is being started, or is about to be tried again. */
  get isExpected(): boolean {
    return this.isRunning || this.#isStarting || this.#isWaitingForPort;
  }

  /** Starts the server unless one runs or is being started. Resolves when it was launched, not when it is ready. */
  async start(): Promise<void> {
    const { log, settings } = this.#shell;
    if (this.#isStarting) return log.write('Server start already in progress - skipping duplicate call');
    if (this.isRunning) return log.write('Server already running - skipping');
    this.#isStarting = true;
    this.problem = null;
    this.lastError = null;
    try {
      await this.#record.endOrphan();
      const isTaken = await isPortTaken(settings.serverPort);
      // The program may have been told to end in the meantime.
      if (this.#shell.isQuitting) return;
      if (isTaken) this.#reportTakenPort();
      else this.#launch();
    } catch (error) {
      this.#reportFailedLaunch(error);
    } finally {
      if (!this.isRunning) this.#isStarting = false;
    }
  }

  #reportTakenPort(): void {
    this.#explain(`${takenPort(this.#shell.settings.serverPort)} Close the program that uses it.`);
    this.#shell.inBackground(this.#retryOnBusyPort());
  }

  #launch(): void {
    const { log, platform, settings, database } = this.#shell;
    const script = findServerScript(platform.program, settings.serverScript);
    const { DB_HOST, DB_PORT, DB_NAME, DB_USER } = database.serverEnvironment;
    log.write(`Starting ${settings.applicationName} server: ${script}, ${DB_USER} on ${DB_HOST}:${DB_PORT}/${DB_NAME}`);
    if (existsSync(script)) this.#run(script);
    else this.#reportMissingScript(script);
  }

  #reportMissingScript(script: string): void {
    const { folder, resources, isPacked } = this.#shell.platform.program;
    const text = [
      `Server file not found at: ${script}`,
      '',
      `Program folder: ${folder}`,
      `Resources folder: ${resources}`,
      `Packed archive: ${isPacked ? 'yes' : 'no'}`,
      '',
      'Please reinstall the application or contact support.',
    ].join('\n');
    this.#shell.log.write(`FATAL: ${text}`);
    this.#explain(text);
  }

  #explain(problem: string): void {
    this.problem = problem;
    this.lastError = null;
  }

  #run(script: string): void {
    const { platform, settings, database } = this.#shell;
    const { runtime, runtimeEnvironment } = platform.program;
    // The program's own folder can't be written to.
    const { userData } = platform.folders;
    const child = spawn(runtime, [script], {
      cwd: dirname(script),
      env: {
        LOG_FOLDER: join(userData, 'logs'),
        NODE_COMPILE_CACHE: join(userData, 'compiled'),
        ...database.serverEnvironment,
        ...runtimeEnvironment,
        PORT: String(settings.serverPort),
        NODE_ENV: 'production',
      },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    this.#child = child;
    this.#hasStarted = false;
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => this.#readOutput(child, chunk));
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => this.#readErrorOutput(child, chunk));
    child.on('error', (error) => {
      if (child.pid !== undefined) return;
      this.#forget(child);
      this.#reportFailedLaunch(error);
    });
    // By then its last words have arrived, too.
    child.on('close', (code, signal) => {
      if (child.pid !== undefined) this.#reportExit(child, code, signal);
    });
    if (child.pid) this.#shell.inBackground(this.#record.note(child.pid, script));
  }

  #readOutput(child: ChildProcess, chunk: string): void {
    const text = chunk.trimEnd();
    if (text) this.#shell.log.write(`[Server] ${text}`);
    if (text.includes(databaseWaitMark)) this.#shell.inBackground(this.#shell.splash.say(`${databaseWaitMark}…`));
    if (!/Server running|listening on port/.test(chunk)) return;
    // The last words of a server can arrive after its end.
    if (this.#child !== child) return;
    this.#hasStarted = true;
    this.#isStarting = false;
    this.#retries = 0;
    this.lastError = null;
    this.problem = null;
    this.#shell.log.write('Server started successfully - reset flags');
  }

  #readErrorOutput(child: ChildProcess, chunk: string): void {
    const text = chunk.trimEnd();
    if (text) this.#shell.log.write(`[Server Error] ${text}`);
    if (!this.problem && /[Ee]rror|failed|FATAL/.test(chunk)) this.lastError = maskSecrets(chunk).slice(0, 500);
    // Whatever a running server complains about reaches the log only.
    if (this.#hasStarted || this.#refusedByPort.has(child)) return;
    if (/EADDRINUSE|address already in use|Port \d+ is taken/.test(chunk)) {
      this.#refusedByPort.add(child);
      this.#reportTakenPort();
    } else if (chunk.includes(startProblemMark)) {
      this.#explain(maskSecrets(chunk.split(startProblemMark)[1].split('\n')[0]));
    }
  }

  async #retryOnBusyPort(): Promise<void> {
    const { log, settings } = this.#shell;
    this.#retries++;
    this.#isStarting = false;
    log.write(`Port ${settings.serverPort} in use - retry ${this.#retries}/${busyPortRetries}`);
    if (this.#retries > busyPortRetries) {
      log.write('Max retries reached - showing error to user');
      this.#retries = 0;
      return;
    }
    this.#isWaitingForPort = true;
    await setTimeout(retryDelayMs);
    // One that takes its time to end would count as running.
    await this.stop();
    this.#isWaitingForPort = false;
    if (this.#shell.isQuitting) return;
    log.write('Retrying server start');
    await this.start();
  }

  #reportFailedLaunch(error: unknown): void {
    this.#shell.log.write(`Server launch failed: ${messageOf(error)}`);
    this.#explain(`The application server could not be started: ${messageOf(error)}`);
  }

  #reportExit(child: ChildProcess, code: number | null, signal: NodeJS.Signals | null): void {
    const wasServing = this.#child === child && this.#hasStarted;
    this.#forget(child);
    this.#record.forget();
    this.#shell.log.write(`Server exited with code ${code}, signal ${signal}`);
    const wasMeant = code === 0 || this.#stopped.has(child) || this.#refusedByPort.has(child);
    if (wasMeant || this.#shell.isQuitting) return;
    const text = `The application server has stopped unexpectedly (exit code ${code}, signal ${signal}).`;
    this.#shell.log.write(`ERROR: ${text}`);
    if (wasServing) this.#shell.showError('Server Stopped', text);
    else this.problem ??= text;
  }

  #forget(child: ChildProcess): void {
    if (this.#child !== child) return;
    this.#child = null;
    this.#isStarting = false;
    this.#hasStarted = false;
  }

  /**
   * Whether our server answers at this path. Another program on the port may answer too, and its pages must never
   * reach a window of the shell.
   */
  async answers(path: string, timeoutMs: number, accepts: (status: number) => boolean = () => true): Promise<boolean> {
    if (!this.#hasStarted) return false;
    try {
      const options = { signal: AbortSignal.timeout(timeoutMs), redirect: 'manual' } as const;
      const answer = await fetch(serverAddress(this.#shell.settings) + path, options);
      await answer.body?.cancel();
      return accepts(answer.status);
    } catch {
      return false;
    }
  }

  /** Any answer counts, whatever its status. */
  async waitUntilReady(): Promise<boolean> {
    const { log } = this.#shell;
    for (let attempt = 1; attempt <= probeAttempts && this.isExpected; attempt++) {
      if (await this.answers('/api/health', 1000)) {
        log.write(`Server ready after ${attempt} attempts`);
        return true;
      }
      log.write(`Server not ready yet (attempt ${attempt}/${probeAttempts})`);
      await setTimeout(1000);
    }
    log.write(this.isExpected ? 'Server failed to become ready after 20 seconds' : 'Server ended before it was ready');
    return false;
  }

  /** Asks the server to end and ends it outright when it takes too long. */
  async stop(): Promise<void> {
    const child = this.#child;
    if (!child) return;
    this.#shell.log.write('Killing server process...');
    this.#stopped.add(child);
    const ended = new Promise((resolve) => child.once('close', resolve));
    child.kill('SIGTERM');
    const inTime = await Promise.race([ended.then(() => true), setTimeout(endingMs, false, { ref: false })]);
    if (inTime) return;
    this.#shell.log.write('Force killing server process');
    child.kill('SIGKILL');
    await ended;
  }
}

/**
 * Windows lets our server listen beside a program that holds the port for this computer alone, and the window would show
 * that program's pages.
 */
function isPortTaken(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const signal = AbortSignal.timeout(portProbeMs);
    const probe = connect({ port, host: 'localhost', signal }, () => {
      probe.destroy();
      resolve(true);
    });
    probe.on('error', () => resolve(false));
  });
}

/** A packed program can't be run from inside its archive: the server lies in the archive's unpacked twin. */
export function findServerScript(
  { folder, resources, isPacked }: Pick<ProgramFiles, 'folder' | 'resources' | 'isPacked'>,
  name: string,
): string {
  const besideShell = join(folder, name);
  if (!isPacked) return besideShell;
  const candidates = [join(folder.replace(/\.asar(?=$|[\\/])/, '.asar.unpacked'), name), join(resources, 'app', name)];
  const found = candidates.find((path) => existsSync(path));
  if (!found) console.warn(`Server script not found at ${candidates.join(' or ')}`);
  return found ?? besideShell;
}
