import { indentLines } from './moduleFiles.ts'

const ARCHIVE_MARKER = 'Removed duplicate plugin install index legacy source because archive already exists'
const KEPT_BESIDE_ARCHIVE =
  /^([ \t]*)(if \(fs\.existsSync\(archivePath\)\) \{)\r?\n[ \t]*warnings\.push\(.*\);?(?=\r?\n)/m

export const holdsPluginIndexArchiving = (text: string) => text.includes('function archiveLegacyInstalledPluginIndex(')

/** The old list of installed plugins was left lying beside its archive, with a warning at every start. */
export function patchDuplicatePluginArchiveSource(text: string): string {
  if (text.includes(ARCHIVE_MARKER)) return text
  return text.replace(
    KEPT_BESIDE_ARCHIVE,
    (_all, indent: string, opening: string) =>
      `${indent}${opening}\n${indentLines(
        `${indent}  `,
        `try {
  fs.rmSync(legacyPath)
  changes.push(\`${ARCHIVE_MARKER}: \${archivePath}\`)
} catch (error) {
  warnings.push(\`Left plugin install index legacy source in place because archive exists and removing \${legacyPath} failed: \${error}\`)
}`,
      )}`,
  )
}

// eslint-disable-next-line no-template-curly-in-string
const CAPTURE_COMMAND = '`${shellQuote(process.execPath)} -e '

/** The gateway runs in the client's executable, which would open a second client window without its switch. */
export function patchEnvCaptureSource(text: string, scriptRuntimeSwitch: Record<string, string>): string {
  const assignments = Object.entries(scriptRuntimeSwitch)
    .map(([name, value]) => `${name}=${value} `)
    .join('')
  const switched = `\`${assignments}${CAPTURE_COMMAND.slice(1)}`
  return assignments === '' || text.includes(switched) ? text : text.replace(CAPTURE_COMMAND, () => switched)
}
