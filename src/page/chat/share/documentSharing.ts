import type { DocumentSharing } from '../rendering/shareAddresses.ts'
import { rewriteShareOssUrl } from './sharedFiles.ts'

/** For the panel that shows a document. What builds the page is loaded when one is shared. */
export const documentSharing: DocumentSharing = {
  createMarkdownDocumentShareLink: async (document) =>
    (await import('./shareLinks.ts')).createMarkdownDocumentShareLink(document),
  rewriteShareOssUrl,
}
