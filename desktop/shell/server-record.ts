// A server that outlives its shell (a crash, a power cut of the session) holds the port of the next one. The shell
// notes what it started and ends exactly that process, never somebody else's that happens to use the port or the id.

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { readJsonFile, replaceFile } from './files.ts';
import type { Log } from './log.ts';
import { runPowerShell, runProgram } from './programs.ts';
import { messageOf } from './secrets.ts';

/** How long the system needs to release the port of an ended process. */
const releaseMs = 500;

interface RunningProcess {
  /** As the system writes it; only compared. */
  startedAt: string;
  commandLine: string;
}

export class ServerRecord {
  #file: string;
  #log: Log;

  constructor(folder: string, log: Log) {
    this.#file = join(folder, 'server-process.json');
    this.#log = log;
  }

  async note(processId: number, script: string): Promise<void> {
    const running = await describeProcess(processId);
    if (!running) return;
    try {
      replaceFile(this.#file, JSON.stringify({ processId, script, startedAt: running.startedAt }));
    } catch (error) {
      this.#log.write(`Could not note the server's process: ${messageOf(error)}`);
    }
  }

  forget(): void {
    rmSync(this.#file, { force: true });
  }

  /** Ends the server that an earlier run left behind, if it is still that one. */
  async endOrphan(): Promise<void> {
    try {
      const noted = readJsonFile(this.#file);
      if (!noted) return;
      const { processId, script, startedAt } = noted;
      if (typeof processId !== 'number' || typeof script !== 'string') return;
      const running = await describeProcess(processId);
      if (running?.startedAt === startedAt && running?.commandLine.includes(script)) {
        this.#log.write(`Ending the server that an earlier run left behind (process ${processId})`);
        process.kill(processId, 'SIGKILL');
        await setTimeout(releaseMs);
      }
      this.forget();
    } catch (error) {
      this.#log.write(`Could not end the earlier server: ${messageOf(error)}`);
    }
  }
}

async function describeProcess(processId: number): Promise<RunningProcess | null> {
  const { output } = await (process.platform === 'win32' ? askWindows(processId) : askUnix(processId));
  const [startedAt, commandLine] = output.split('\n').map((line) => line.trim());
  return startedAt && commandLine ? { startedAt, commandLine } : null;
}

function askWindows(processId: number) {
  const command = `
    $found = Get-CimInstance Win32_Process -Filter "ProcessId = $given"
    if ($found) { $found.CreationDate.ToUniversalTime().ToString('o'); $found.CommandLine }`;
  return runPowerShell(command, String(processId));
}

async function askUnix(processId: number) {
  const ask = (column: string) =>
    runProgram('ps', ['-ww', '-o', `${column}=`, '-p', String(processId)], { timeoutMs: 5000 });
  const [started, command] = await Promise.all([ask('lstart'), ask('args')]);
  return { output: `${started.output.trim()}\n${command.output.trim()}` };
}
