import { callOff } from '../look/act.ts'
import { askToConfirm } from '../look/confirm.ts'

/** Nobody pays more than stood beside the button without having been asked. Both prices as the user reads them. */
export async function agreeOnPrice(name: string, shown: string, now: string): Promise<void> {
  const text = `“${name}”的价格已从 ${shown}变为 ${now}。`
  if (!await askToConfirm({ title: '价格已变化', text, confirmText: '按新价格支付' })) throw callOff(new Error('不按新价格支付'))
}
