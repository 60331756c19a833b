/*
 * Asks PowerShell for the signatures of two programs and compares them. The answer is true only if
 * both are valid and name the same subject, so an unsigned client accepts no program.
 */
import { runCommandSilent } from '../runtime/commands.ts'
import { quotePowerShellSingleQuoted } from '../runtime/elevation.ts'
import { getWindowsPowerShellExecutablePath } from '../runtime/windowsSystem.ts'

/** Windows itself says whether a program is signed, whole, and by whom. The signer's name outlasts its certificates. */
export async function hasSignatureOfThisClient(program: string, client: string): Promise<boolean> {
  const signerOf = (file: string) => `(Get-AuthenticodeSignature -LiteralPath ${quotePowerShellSingleQuoted(file)})`
  // Stop ends the script at the first error, before the word that means yes can be printed.
  const script = [
    "$ErrorActionPreference = 'Stop'",
    `$program = ${signerOf(program)}`,
    `$client = ${signerOf(client)}`,
    "if ($program.Status -eq 'Valid' -and $client.Status -eq 'Valid' -and $program.SignerCertificate.Subject -ceq $client.SignerCertificate.Subject) { 'same-signer' }",
  ].join('; ')
  const { stdout } = await runCommandSilent(getWindowsPowerShellExecutablePath(), ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', script], { timeoutMs: 30_000 })
  // PowerShell ends its output with a line break, hence the trim.
  return stdout.trim() === 'same-signer'
}
