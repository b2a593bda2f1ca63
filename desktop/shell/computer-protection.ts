import { runPowerShell } from './programs.ts';

/** Windows' data protection for the whole computer: every account on it can read the bytes back, no other computer. */
export async function protectForComputer(verb: 'Protect' | 'Unprotect', bytes: Uint8Array): Promise<Uint8Array> {
  const command = `
    Add-Type -AssemblyName System.Security
    $bytes = [Convert]::FromBase64String($given)
    [Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${verb}($bytes, $null, 'LocalMachine'))`;
  const { success, output, failure } = await runPowerShell(command, Buffer.from(bytes).toString('base64'));
  if (!success || !output.trim()) throw new Error(`Windows' data protection failed: ${failure}`);
  return Buffer.from(output, 'base64');
}
