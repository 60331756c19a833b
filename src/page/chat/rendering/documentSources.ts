/** Where the panel beside the conversation has its documents from. */
import type { AgentRecord } from '#bridge/agents.ts'
import type { Answer } from '#bridge/index.ts'
import { resolveContentFileIconName } from '../../files/contentFiles.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { findWorkspace } from './namedFiles.ts'
import { fetchRemoteDocumentContent, resolvePreviewContentRelativePath } from './previewedDocument.ts'
import type { DocumentPreview } from './previewedDocument.ts'
import { buildRichDocumentPreviewHtml } from './richDocument.ts'
import { OUTDATED_HOST } from './shareAddresses.ts'

function askHost<Result extends object>(ask: (() => Promise<Answer<Result>>) | undefined, failure: string) {
  if (!ask) throw new Error(OUTDATED_HOST)
  return expectAnswer(ask(), failure)
}

const readMarkdown = (rawContent: string) => ({ rawContent, isEmpty: rawContent === '' })

export async function readRemoteDocument({
  mode,
  url,
}: Pick<DocumentPreview, 'mode' | 'url'>): Promise<Partial<DocumentPreview>> {
  return mode === 'html' ? { htmlUrl: url } : { ...readMarkdown(await fetchRemoteDocumentContent(url)), mediaUrl: url }
}

type NamedDocument = Pick<DocumentPreview, 'mode' | 'localPath' | 'workspacePath' | 'agentContentAgentId'>

/** A document that a message names. It may lie in the workspace of a colleague who worked on the answer. */
export async function readNamedDocument(
  { mode, localPath, workspacePath: own, agentContentAgentId }: NamedDocument,
  colleagues: readonly AgentRecord[],
  reporterId?: string,
): Promise<Partial<DocumentPreview>> {
  const workspacePath = await findWorkspace(localPath, own, colleagues, reporterId)
  const owner =
    workspacePath === own ? undefined : colleagues.find(({ workspace }) => workspace.trim() === workspacePath)
  const agentId = owner?.id ?? agentContentAgentId
  const target = { targetPath: localPath, workspace: workspacePath }
  const { readMarkdownFile, serveLocalHtmlPreview, agentContentPreview } = launcher()
  // The host finds files whose names models wrote with other blanks. What is done with the file later goes by its real name.
  const locate = (path = '') => {
    const relativePath = agentId && resolvePreviewContentRelativePath(path, workspacePath)
    return (
      relativePath && {
        localPath: path,
        workspacePath,
        agentContentAgentId: agentId,
        agentContentRelativePath: relativePath,
      }
    )
  }
  if (mode === 'html') {
    const { url, path } = await askHost(
      serveLocalHtmlPreview && (() => serveLocalHtmlPreview(target)),
      '加载本地 HTML 预览失败',
    )
    if (!url) throw new Error('加载本地 HTML 预览失败')
    return { htmlUrl: url, ...locate(path) }
  }
  const { content = '', path } = await askHost(
    readMarkdownFile && (() => readMarkdownFile(target)),
    '读取 Markdown 文档失败',
  )
  const place = locate(path)
  const pictures =
    place && content.includes('![')
      ? await agentContentPreview?.({ agentId, relativePath: place.agentContentRelativePath }).catch(() => undefined)
      : undefined
  return { ...readMarkdown(content), mediaUrl: pictures?.url ?? '', ...place }
}

type ContentFile = Pick<
  DocumentPreview,
  'agentContentAgentId' | 'agentContentRelativePath' | 'name' | 'extension' | 'size' | 'updatedAt'
>

/** A file among an agent's results. The host knows best what it is. */
export async function readContentFile({
  agentContentAgentId: agentId,
  agentContentRelativePath: relativePath,
  ...known
}: ContentFile): Promise<Partial<DocumentPreview>> {
  const { agentContentPreview } = launcher()
  const file = await askHost(
    agentContentPreview && (() => agentContentPreview({ agentId, relativePath })),
    '预览产物失败',
  )
  const { mode = 'unsupported', content = '', url = '' } = file
  const name = file.name || known.name
  return {
    mode,
    name,
    iconName: resolveContentFileIconName(name),
    extension: file.extension || known.extension,
    size: file.size || known.size,
    updatedAt: file.updatedAt || known.updatedAt,
    isEmpty: file.size === 0,
    agentContentRelativePath: file.relativePath || relativePath,
    ...(file.path && { localPath: file.path }),
    rawContent: mode === 'markdown' ? content : '',
    textContent: mode === 'text' ? content : '',
    richHtml: mode === 'rich' ? buildRichDocumentPreviewHtml(content, name) : '',
    htmlUrl: mode === 'html' ? url : '',
    mediaUrl: mode === 'html' ? '' : url,
  }
}
