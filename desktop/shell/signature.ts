import { runPowerShell } from './programs.ts';

/** Whether Windows finds the file's code signature valid and issued to this publisher. */
export async function verifySignature(file: string, publisher: string): Promise<boolean> {
  const command = `
    $signature = Get-AuthenticodeSignature -LiteralPath $given
    $signature.Status.ToString()
    if ($signature.SignerCertificate) { $signature.SignerCertificate.GetNameInfo('SimpleName', $false) }`;
  const { success, output } = await runPowerShell(command, file);
  const [status, signer] = output.split('\n');
  return success && status === 'Valid' && signer === publisher;
}
