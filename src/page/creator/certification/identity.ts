/** What a creator tells of themselves, and when it cannot be right. */
import type { Lack } from '../../look/lack.ts'
import type { RealnameApplication } from '../creatorApi.ts'

const WEIGHTS = [7, 9, 10, 5, 8, 4, 2, 1, 6, 3, 7, 9, 10, 5, 8, 4, 2]
const CHECK_CHARACTERS = '10X98765432'

/** The last character of the number follows from the others (GB 11643-1999). */
function isValidMainlandIdCard(value: string): boolean {
  const number = value.trim().toUpperCase()
  if (!/^\d{17}[\dX]$/.test(number)) return false
  const sum = WEIGHTS.reduce((total, weight, at) => total + weight * Number(number[at]), 0)
  return number[17] === CHECK_CHARACTERS[sum % 11]
}

export type Identity = RealnameApplication & { isAccepted: boolean }
export const createIdentity = (): Identity => ({ realName: '', phone: '', idNo: '', isAccepted: false })

/** What is sent, or the first thing that is wrong. */
export function checkRealname(form: Identity): RealnameApplication | Lack<keyof Identity> {
  const [realName, idNo, phone] = [form.realName.trim(), form.idNo.trim().toUpperCase(), form.phone.trim()]
  if (realName.length < 2 || realName.length > 32) return { field: 'realName', text: '请输入正确的姓名' }
  if (!isValidMainlandIdCard(idNo)) return { field: 'idNo', text: '请输入正确的身份证号' }
  if (!/^1[3-9]\d{9}$/.test(phone)) return { field: 'phone', text: '请输入正确的手机号' }
  return form.isAccepted ? { realName, idNo, phone } : { field: 'isAccepted', text: '请先阅读并同意创作者入驻条款' }
}
