// Printing through CUPS, which Linux and macOS share.

import { runProgram } from '../../shell/programs.ts';
import type { Printer, PrintOutcome } from '../platform.ts';

const limitMs = 30_000;

export async function listPrinters(): Promise<Printer[]> {
  const list = await runProgram('lpstat', ['-e'], { timeoutMs: limitMs });
  if (!list.success) throw new Error(list.failure);
  const standard = await runProgram('lpstat', ['-d'], { timeoutMs: limitMs });
  const defaultName = /: (\S+)/.exec(standard.output)?.[1];
  const names = list.output.split('\n').filter((name) => name !== '');
  return names.map((name) => ({ name, displayName: name, isDefault: name === defaultName }));
}

/** Hands a PDF to this printer, or to the default one. */
export async function printPdf(pdf: Uint8Array, printer: string | undefined): Promise<PrintOutcome> {
  const destination = printer === undefined ? [] : ['-d', printer];
  const { success, failure, errorOutput } = await runProgram('lp', destination, { timeoutMs: limitMs, input: pdf });
  return { success, cancelled: false, reason: errorOutput.trim() || failure };
}
