import { isWindows } from './machine.ts'

/** For steps that must not hold up the next one. */
export function ignoreFailure(step: () => void): void {
  try {
    step()
  } catch {
    // The next step matters more than this one's reason.
  }
}

/** None of them holds up the next one; afterwards the first failure counts. */
export function runEach(...steps: Array<() => unknown>): void {
  const failures: unknown[] = []
  for (const step of steps) {
    try {
      step()
    } catch (error) {
      failures.push(error)
    }
  }
  if (failures.length > 0) throw failures[0]
}

/** What people can do something about, in their language. Every other text of the system stays as it is. */
const FILE_FAILURES: Readonly<Record<string, string>> = {
  ENOSPC: '磁盘空间不足，无法写入，请清理磁盘后重试',
  EDQUOT: '磁盘配额已用完，无法写入，请清理磁盘后重试',
  EROFS: '磁盘为只读，无法写入',
  EACCES: '当前账户没有访问权限',
  EPERM: '当前账户没有访问权限',
  EBUSY: '文件正被其他程序占用，请关闭后重试',
  EMFILE: '打开的文件过多，请稍后重试',
}

/** Windows calls it forbidden to move or remove a folder while a document in it is open. */
const isInUse = (code: string, syscall: string) =>
  isWindows() && ['EPERM', 'EACCES'].includes(code) && ['rename', 'rmdir', 'unlink', 'rm'].includes(syscall)

function describeFileFailure({ code = '', path, syscall }: NodeJS.ErrnoException): string | undefined {
  if (syscall === undefined) return undefined
  // On a read-only disk, making a folder with its parents fails as if one of them were missing.
  const isReadOnly = code === 'ENOENT' && syscall === 'mkdir'
  const text = isReadOnly ? '无法创建文件夹，磁盘可能为只读' : FILE_FAILURES[isInUse(code, syscall) ? 'EBUSY' : code]
  return text && path ? `${text}：${path}` : text
}

export function messageOf(error: unknown, fallback = ''): string {
  const text = error instanceof Error ? (describeFileFailure(error) ?? error.message) : error
  return (typeof text === 'string' ? text.trim() : '') || fallback
}
