/** Public addresses of documents that were shared already: each is uploaded once, as long as it stays the same. */
import { hashChatMessageIdentity } from '#shared/chat/identity.ts'
import { resolveApiBaseUrl } from '../../launcher/buildValues.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { callOff } from '../../look/act.ts'
import { askToConfirm } from '../../look/confirm.ts'
import { useUserStore } from '../../session/user.ts'
import { isLocalAbsolutePath } from './localFileReferences.ts'

export const OUTDATED_HOST = '当前客户端桥接未更新，请重启客户端后再试'

export interface LocalDocument {
  path: string
  workspacePath: string
}
export interface MarkdownDocument extends LocalDocument {
  title: string
  content: string
  agentName: string
}

/** What `chat/share` does for a document; the chat view hands it in. */
export interface DocumentSharing {
  /** Uploads a page that shows the document, and answers its public address. */
  createMarkdownDocumentShareLink(
    document: MarkdownDocument & { generatedAt: number },
  ): Promise<{ url: string; missing: readonly string[] } | undefined>
  /** An uploaded object's address under the public host. */
  rewriteShareOssUrl(address: string): string
}

/**
 * The picture beside a document can be another one while its own text stays the same: <img src=…>, url(…), ![](…). What a
 * program reads has no such signs: a customer would get the old price of `fetch('prices.json')`.
 */
const HAS_NEIGHBOURS =
  /<script\b|\son[a-z]+\s*=|(?:\s(?:src|srcset|poster|href|data)\s*=\s*|\burl\(\s*|@import\s+|\]\()["']?(?!["'#)]|[a-z][a-z\d+.-]*:|\/\/)/i

const MOST_NAMES = 8
const listNames = (names: readonly string[]): string =>
  `${names.slice(0, MOST_NAMES).join('、')}${names.length > MOST_NAMES ? ` 等 ${names.length} 个` : ''}`

/** Nobody should hear of holes in a page from whoever got the link. */
export const askAboutMissing = (names: readonly string[]) =>
  askToConfirm({
    title: '有内容没能带上',
    text: `打开链接的人看不到这些文件：${listNames(names)}`,
    confirmText: '仍然继续',
  })

async function expectConsent(missing: readonly string[]): Promise<void> {
  if (missing.length > 0 && !(await askAboutMissing(missing))) throw callOff(new Error('已取消分享'))
}

/** Two agents can each have a "createContent/report.md". */
export const locateDocument = ({ path, workspacePath }: LocalDocument) =>
  isLocalAbsolutePath(path) || path.startsWith('~') ? path : `${workspacePath}/${path}`

export function createShareAddresses(sharing: DocumentSharing) {
  const known = new Map<string, { content: string; url: string }>()

  async function ensure(document: LocalDocument, text: string, upload: () => Promise<string>): Promise<string> {
    const key = locateDocument(document)
    const content = text && !HAS_NEIGHBOURS.test(text) ? `${text.length}:${hashChatMessageIdentity(text)}` : ''
    const shared = known.get(key)
    if (shared && content && shared.content === content) return shared.url
    const url = await upload()
    known.set(key, { content, url })
    return url
  }

  return {
    forget: (document: LocalDocument) => {
      known.delete(locateDocument(document))
    },

    async ensureMarkdownShareUrl(document: MarkdownDocument): Promise<string> {
      return ensure(document, document.content, async () => {
        const link = await sharing.createMarkdownDocumentShareLink({ ...document, generatedAt: Date.now() })
        if (!link) throw callOff(new Error('已取消分享'))
        if (!link.url.trim()) throw new Error('生成分享链接失败')
        await expectConsent(link.missing)
        return link.url.trim()
      })
    },
    /** Also for publishing a page as a case, so that one upload serves both. */
    async ensureLocalHtmlShareUrl({ path, workspacePath }: LocalDocument): Promise<string> {
      if (!path.trim()) throw new Error('当前 HTML 文件路径不可用')
      const { uploadLocalHtmlShare, readLocalHtmlFile } = launcher()
      if (!uploadLocalHtmlShare) throw new Error(OUTDATED_HOST)
      const target = { targetPath: path.trim(), workspace: workspacePath }
      // Agents write their pages anew; a friend must not get the old one.
      const page = await readLocalHtmlFile?.(target).catch(() => undefined)
      const text = page?.success ? (page.content ?? '') : ''
      return ensure({ path: path.trim(), workspacePath }, text, async () => {
        const { url, missing = [] } = await expectAnswer(
          uploadLocalHtmlShare({
            ...target,
            apiBaseUrl: resolveApiBaseUrl(),
            token: useUserStore().token.trim(),
            scene: 'CONVERSATION_SHARE',
          }),
          '上传 HTML 文件失败',
        )
        const address = sharing.rewriteShareOssUrl(url?.trim() ?? '')
        if (!address) throw new Error('生成 HTML 分享链接失败')
        await expectConsent(missing)
        return address
      })
    },
  }
}
