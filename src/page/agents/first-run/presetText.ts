import { OFFICIAL_PRESET_AGENTS, type OfficialAgent } from '#shared/officialAgents.ts'

/** "写作：提纲、初稿" is a title and what belongs to it. */
export function splitScene(scene: string): { title: string; body: string } {
  const [title = '', ...body] = scene.split(/[：:]/)
  return { title: title.trim(), body: body.join('：').trim() }
}

/** The official colleagues' portraits come with the client, so that they have a face before anything is loaded. */
const PORTRAITS = import.meta.glob<string>('../../../../resources/presetAgents/src/*/avatars/portrait.svg', {
  eager: true,
  import: 'default',
  query: '?url',
})
const portraitOf = ({ packageFile }: (typeof OFFICIAL_PRESET_AGENTS)[number]) =>
  Object.entries(PORTRAITS).find(([file]) => file.includes(`/${packageFile.replace(/\.zip$/, '')}/`))?.[1] ?? ''
const OWN_PICTURES = new Map(OFFICIAL_PRESET_AGENTS.map((preset) => [preset.icon, portraitOf(preset)]))

export const resolvePresetPicture = ({ icon }: Pick<OfficialAgent, 'icon'>): string => OWN_PICTURES.get(icon) || icon

export const getPresetInitial = ({ agentName }: Pick<OfficialAgent, 'agentName'>): string =>
  ([...agentName.trim()][0] ?? 'A').toUpperCase()

/** "研究·问渠" is called 问渠. */
export function resolveCampJourneyName({ agentName }: Pick<OfficialAgent, 'agentName'>): string {
  const name = agentName.trim()
  return name.split('·').at(-1)!.trim() || name
}
