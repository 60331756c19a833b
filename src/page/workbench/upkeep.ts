import { ref } from 'vue'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { askToConfirm } from '../look/confirm.ts'
import { describeFailure, toast } from '../look/toast.ts'

/** In the system's browser. */
export async function openDiriDuzuDashboard(): Promise<void> {
  try {
    await expectAnswer(launcher().diriDuzuDashboard?.(), '控制台启动失败')
    toast.success('控制台已打开')
  } catch (error) {
    toast.error(describeFailure(error, '控制台启动失败'))
  }
}

/** One repair runs at a time, however often its entry is drawn. */
const isRepairing = ref(false)

export function useDoctorFix() {
  async function runDiriDuzuDoctorFix(): Promise<void> {
    if (isRepairing.value) return
    const isSure = await askToConfirm({
      title: '谨慎操作', text: '自愈修复会执行底层自修复，请仅在不能正常与智能体聊天，或客服指导下操作。', confirmText: '继续修复',
    })
    if (!isSure || isRepairing.value) return
    isRepairing.value = true
    try {
      await expectAnswer(launcher().diriDuzuDoctorFix?.(), '自愈修复失败')
      toast.success('自愈修复已完成')
    } catch (error) {
      toast.error(describeFailure(error, '自愈修复失败'))
    } finally {
      isRepairing.value = false
    }
  }
  return { isRepairing, runDiriDuzuDoctorFix }
}
