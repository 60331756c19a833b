/** Word documents for tests. */
import { buffer } from 'node:stream/consumers'
import yazl from 'yazl'

export async function buildDocx(
  body: string,
  numbering = '',
  header = '',
  footnotes = '',
  comments = '',
): Promise<Buffer> {
  const zip = new yazl.ZipFile()
  const types = 'http://schemas.openxmlformats.org'
  const add = (name: string, text: string) => zip.addBuffer(Buffer.from(text), name)
  add(
    '[Content_Types].xml',
    `<Types xmlns="${types}/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/><Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
  )
  add(
    '_rels/.rels',
    `<Relationships xmlns="${types}/package/2006/relationships"><Relationship Id="r1" Type="${types}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>`,
  )
  add(
    'word/_rels/document.xml.rels',
    `<Relationships xmlns="${types}/package/2006/relationships"><Relationship Id="r2" TargetMode="External" Type="${types}/officeDocument/2006/relationships/hyperlink" Target="javascript:alert(1)"/><Relationship Id="r3" Type="${types}/officeDocument/2006/relationships/header" Target="header1.xml"/></Relationships>`,
  )
  add(
    'word/document.xml',
    `<w:document xmlns:w="${types}/wordprocessingml/2006/main" xmlns:r="${types}/officeDocument/2006/relationships"><w:body>${body}${header && '<w:sectPr><w:headerReference w:type="default" r:id="r3"/></w:sectPr>'}</w:body></w:document>`,
  )
  if (header) add('word/header1.xml', `<w:hdr xmlns:w="${types}/wordprocessingml/2006/main">${header}</w:hdr>`)
  if (numbering)
    add('word/numbering.xml', `<w:numbering xmlns:w="${types}/wordprocessingml/2006/main">${numbering}</w:numbering>`)
  if (footnotes)
    add('word/footnotes.xml', `<w:footnotes xmlns:w="${types}/wordprocessingml/2006/main">${footnotes}</w:footnotes>`)
  if (comments)
    add('word/comments.xml', `<w:comments xmlns:w="${types}/wordprocessingml/2006/main">${comments}</w:comments>`)
  zip.end()
  return await buffer(zip.outputStream)
}
