/**
 * The entry of a plugin that brings a messaging channel.
 * @param {{ id: string, name?: string, description?: string, channel: object, register?: (api: object) => void }} entry
 */
export function defineChannelPluginEntry({ id, name, description, channel, register }) {
  return {
    id, name, description,
    register(api) {
      api.registerChannel({ id, ...channel })
      register?.(api)
    },
  }
}
