/**
 * The skill registry's command line: installs a skill into <workdir>/<dir>/<slug> and removes it again.
 *   duzuhub --workdir W --dir skills install SLUG [--version V] [--force] [--no-input]
 *   duzuhub --workdir W --dir skills uninstall SLUG [--yes]
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { parseArgs } from 'node:util'
import { fromBufferPromise } from 'yauzl'

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    workdir: { type: 'string' },
    dir: { type: 'string', default: 'skills' },
    version: { type: 'string' },
    force: { type: 'boolean' },
    'no-input': { type: 'boolean' },
    yes: { type: 'boolean' },
  },
})
const [command, slug = ''] = positionals
const registry = process.env.DUZUHUB_REGISTRY || process.env.DUZUHUB_SITE || ''
const skills = path.resolve(values.workdir || process.env.DUZUHUB_WORKDIR || '.', values.dir)
const target = path.join(skills, slug)

function fail(message: string): never {
  console.error(message)
  process.exit(1)
}

async function install(): Promise<void> {
  if (existsSync(target) && !values.force) fail(`Already installed: ${target} (use --force)`)
  const answer = await fetch(`${registry}/api/v1/skills/${slug}`)
  if (!answer.ok) fail(answer.status === 404 ? `Skill not found: ${slug}` : `Registry answered HTTP ${answer.status}`)
  const { skill } = (await answer.json()) as { skill: { version: string } }
  if (values.version && values.version !== skill.version) fail(`Version ${values.version} of ${slug} not found`)
  const archive = await fetch(`${registry}/api/v1/skills/${slug}/download`)
  if (!archive.ok) fail(`Download failed: HTTP ${archive.status}`)

  await mkdir(skills, { recursive: true })
  // Unpacked beside its place, so that a broken download leaves an installed skill alone.
  const draft = await mkdtemp(path.join(skills, '.installing-'))
  try {
    const zip = await fromBufferPromise(Buffer.from(await archive.arrayBuffer()), { lazyEntries: true })
    for await (const entry of zip.eachEntry()) {
      const name = entry.fileName.split('/').slice(1).join('/')
      if (!name || name.endsWith('/')) continue
      const file = path.join(draft, name)
      await mkdir(path.dirname(file), { recursive: true })
      await writeFile(file, await buffer(await zip.openReadStreamPromise(entry)))
    }
    await mkdir(path.join(draft, '.duzuhub'), { recursive: true })
    const origin = { version: 1, registry, slug, installedVersion: skill.version, installedAt: Date.now() }
    await writeFile(path.join(draft, '.duzuhub/origin.json'), `${JSON.stringify(origin, null, 2)}\n`)
    await rm(target, { recursive: true, force: true })
    await rename(draft, target)
  } finally {
    await rm(draft, { recursive: true, force: true })
  }
  console.log(`Installed ${slug}@${skill.version} -> ${target}`)
}

if (!/^[\da-z][\w-]*$/i.test(slug)) fail('Usage: duzuhub [--workdir W] [--dir D] install|uninstall SLUG')
if (command === 'install') await install()
else if (command === 'uninstall') {
  if (!existsSync(target)) fail(`Not installed: ${slug}`)
  await rm(target, { recursive: true })
  console.log(`Uninstalled ${slug}`)
} else fail(`Unknown command: ${command ?? ''}`)
