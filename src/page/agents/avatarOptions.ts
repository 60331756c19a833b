import { fetchAvatarPresets } from '../service/clientConfig.ts'

export interface AvatarOption {
  key: string
  title: string
  url: string
}

const KINDS = { user: { most: 24, key: 'default-user-avatar' }, agent: { most: 20, key: 'agent-avatar' } }

/** The pictures that the maker offers to people or to their agents. */
export async function loadAvatarOptions(kind: keyof typeof KINDS): Promise<AvatarOption[]> {
  const { most, key } = KINDS[kind]
  return (await fetchAvatarPresets(kind))
    .slice(0, most)
    .map(({ title, url }, at) => ({ key: `${key}-${at}`, title, url }))
}
