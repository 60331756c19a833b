import { pathToFileURL } from 'node:url'
import { resolveDiriDuzuDistFileByPrefix } from '../runtime/gatewayModules.ts'

/** A module of the installed gateway package. Builds shorten the names of its exports. */
export type PackageModule = Record<string, unknown>
export type PackageFunction = (...args: unknown[]) => unknown

/** Undefined when the installed package has no such module. */
export async function loadDiriDuzuModule(prefix: string): Promise<PackageModule | undefined> {
  const file = resolveDiriDuzuDistFileByPrefix(prefix)
  return file === '' ? undefined : ((await import(pathToFileURL(file).href)) as PackageModule)
}

export const functionExport = (module: PackageModule, name: string): PackageFunction | undefined =>
  typeof module[name] === 'function' ? (module[name] as PackageFunction) : undefined

/** The first exported function whose own name is one of these, whatever the module exports it as. */
export function pickDiriDuzuModuleFunctionByName(module: PackageModule, names: string[]): PackageFunction | undefined {
  const wanted = new Set(names.map((name) => name.trim()).filter((name) => name !== ''))
  return Object.values(module).find(
    (value): value is PackageFunction => typeof value === 'function' && wanted.has(value.name.trim()),
  )
}
