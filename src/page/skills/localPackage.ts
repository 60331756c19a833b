import type { SkillPackageResult } from '#bridge/skills.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { describeFailure, toast } from '../look/toast.ts'
import { useUserStore } from '../session/user.ts'

/** Installs a zip or a SKILL.md of this machine and tells the user. Answers what the host made of it, undefined after a failure. */
export async function importSkillPackage(
  filePath: string, { scope = 'global', agentId = '' }: { scope?: 'global' | 'agent'; agentId?: string } = {},
): Promise<Partial<SkillPackageResult> | undefined> {
  const localFilePath = filePath.trim()
  if (!localFilePath) return undefined
  try {
    const answer = await expectAnswer(launcher().skillsInstallPackage?.({ localFilePath, llmApiKey: useUserStore().llmApiKey, scope, agentId }), '安装失败')
    if (answer.alreadyInstalled) toast.warning(`技能 ${answer.slug} 已经安装过，原有内容没有改动。要换成这个文件的内容，请先删除原来的技能`)
    else toast.success(`已导入技能：${answer.title || answer.slug || '新技能'}`)
    return answer
  } catch (error) {
    toast.error(localizeRuntimeMessage(describeFailure(error, '导入技能失败')))
    return undefined
  }
}
