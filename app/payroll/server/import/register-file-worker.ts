// Reads the payroll register of a provider, in a process of its own.
import { readCsvAsRows } from '../../../frame/server/file-rows.ts';
import { readRegister } from './register-rows.ts';

export async function readRegisterFile(path: string) {
  return readRegister(await readCsvAsRows(path));
}
