import { execFile } from 'node:child_process';
import { messageOf } from './secrets.ts';

export interface ProgramResult {
  /** Ended by itself and with status 0. */
  success: boolean;
  output: string;
  errorOutput: string;
  /** What went wrong, without passwords; empty after a success. */
  failure: string;
}

export interface ProgramOptions {
  timeoutMs: number;
  input?: string | Uint8Array;
}

/** Runs a program to its end, with these arguments and no command shell. Never fails: the result says how it went. */
export function runProgram(
  program: string,
  programArguments: readonly string[],
  { timeoutMs, input }: ProgramOptions,
): Promise<ProgramResult> {
  return new Promise((resolve) => {
    const finish = (error: unknown, output = '', errorOutput = '') => {
      const failure = error ? describeFailure(error, timeoutMs) : '';
      resolve({ success: !error, output, errorOutput, failure });
    };
    try {
      const options = { timeout: timeoutMs, windowsHide: true, maxBuffer: 16 * 1024 * 1024 };
      const child = execFile(program, programArguments, options, finish);
      // A program that ends without reading its input is judged by its status, not by the broken pipe.
      child.stdin?.on('error', () => {});
      child.stdin?.end(input);
    } catch (error) {
      // Such as a file that a virus scanner holds back.
      finish(error);
    }
  });
}

function describeFailure(error: unknown, timeoutMs: number): string {
  const { killed, code } = error as { killed?: boolean; code?: unknown };
  if (killed) return `No answer within ${timeoutMs / 1000} seconds`;
  if (code !== 'EACCES') return messageOf(error);
  return 'Administrator rights are needed. Close this program, start it with "Run as administrator" and try again.';
}

/**
 * A PowerShell command. What varies reaches it as `$given` and never as part of the command. Both ways it travels as
 * Base64, since the console's own encoding loses most letters outside of English.
 */
export async function runPowerShell(command: string, given = ''): Promise<ProgramResult> {
  const script = `
    $ErrorActionPreference = 'Stop'
    $given = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String([Console]::In.ReadToEnd()))
    $answer = (& { ${command} }) -join "\`n"
    [Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($answer))`;
  const options = ['-NoProfile', '-NonInteractive', '-Command', script];
  const input = Buffer.from(given).toString('base64');
  const result = await runProgram('powershell.exe', options, { timeoutMs: 30_000, input });
  return { ...result, output: Buffer.from(result.output, 'base64').toString('utf8') };
}
