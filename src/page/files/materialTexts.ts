/** How the online materials are named and described. */
import { resolveImageNameFromUrl } from '#shared/chat/fileTypes.ts'
import type { CloudMaterialAssetType } from '#shared/chat/record.ts'
import { readText } from '#shared/values.ts'
import { formatBeijingDateTime } from '../text/times.ts'
import type { Material, MaterialGroup } from './materialClient.ts'

export const MAX_NAME_LENGTH = 64
export const MATERIAL_TYPES: Record<CloudMaterialAssetType, { label: string; icon: string }> = {
  Image: { label: '图片', icon: 'icon-tupian' },
  Video: { label: '视频', icon: 'icon-shipin' },
  Audio: { label: '音频', icon: 'icon-yinle' },
}

/** The options of a select. Its values are texts, whatever kind the service's ids are. */
export const listGroupOptions = (groups: readonly MaterialGroup[]) =>
  groups.map(({ id, name, isDefault }) => ({ value: readText(id), label: isDefault ? `${name}（默认）` : name }))
export const findDefaultGroupId = (groups: readonly MaterialGroup[]): string =>
  readText((groups.find(({ isDefault }) => isDefault) ?? groups[0])?.id)

/** What is wrong with a name; empty when nothing is. */
export function validateName(name: string): string {
  const { length } = name.trim()
  return length === 0 ? '名称不能为空' : length > MAX_NAME_LENGTH ? `名称不能超过 ${MAX_NAME_LENGTH} 个字符` : ''
}

/** "03/07" */
export const formatMaterialTime = (time = ''): string =>
  formatBeijingDateTime(time, { withTime: false }).slice(5).replace('-', '/')

export function formatUploadFileSize(size: number): string {
  const bytes = size > 0 ? size : 0
  if (bytes < 1024) return `${Math.trunc(bytes)} B`
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`
  return bytes < 1024 ** 3 ? `${(bytes / 1024 ** 2).toFixed(1)} MB` : `${(bytes / 1024 ** 3).toFixed(2)} GB`
}

const readExtension = (name: string) => /(?<=.)\.[^.]+$/s.exec(name.trim())?.[0] ?? ''

/** The name that the user may change, and the ending that stays: that of the stored file, else the name's own. */
export function splitMaterialName({ name, ossUrl }: Pick<Material, 'name' | 'ossUrl'>): {
  base: string
  extension: string
} {
  const own = readExtension(name)
  const extension = readExtension(resolveImageNameFromUrl(ossUrl)) || own
  const isEnding = extension !== '' && name.toLowerCase().endsWith(extension.toLowerCase())
  return { base: name.trim().slice(0, -(isEnding ? extension : own).length || undefined), extension }
}
