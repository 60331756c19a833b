export type PdfOptions = {
  /** Chinese texts in the older national encoding, whose characters no embedded table explains. */
  isChinese?: boolean
  isProtected?: boolean
  font?: string
  /** What lies over each page. */
  annotations?: readonly string[]
}

/** A PDF with these lines on its pages. `text` gives each line as PDF writes it: "(Hello)" or "<c4e3>". */
export function makePdf(
  pages: readonly string[][],
  { isChinese = false, isProtected = false, font: name = 'Helvetica', annotations = [] }: PdfOptions = {},
): Buffer {
  const font = isChinese
    ? '<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /GBK-EUC-H /DescendantFonts [<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >> /FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 4 /FontBBox [0 -200 1000 900] /ItalicAngle 0 /Ascent 800 /Descent -200 /CapHeight 700 /StemV 80 >> >>] >>'
    : `<< /Type /Font /Subtype /Type1 /BaseFont /${name} >>`
  const pageNumber = (at: number) => 4 + at * 2
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${pages.map((_, at) => `${pageNumber(at)} 0 R`).join(' ')}] /Count ${pages.length} >>`,
    font,
    ...pages.flatMap((lines, at) => {
      const content = lines.map((line, row) => `BT /F 12 Tf 50 ${750 - row * 20} Td ${line} Tj ET`).join('\n')
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] /Resources << /Font << /F 3 0 R >> >> /Annots [${annotations.join(' ')}] /Contents ${pageNumber(at) + 1} 0 R >>`,
        `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
      ]
    }),
  ]
  let file = '%PDF-1.4\n'
  const offsets = objects.map((object, at) => {
    const offset = file.length
    file += `${at + 1} 0 obj\n${object}\nendobj\n`
    return `${String(offset).padStart(10, '0')} 00000 n \n`
  })
  const protection = isProtected
    ? `/Encrypt << /Filter /Standard /V 1 /R 2 /O <${'11'.repeat(32)}> /U <${'22'.repeat(32)}> /P -4 >> /ID [<01> <01>]`
    : ''
  const size = objects.length + 1
  return Buffer.from(
    `${file}xref\n0 ${size}\n0000000000 65535 f \n${offsets.join('')}trailer\n<< /Size ${size} /Root 1 0 R ${protection} >>\nstartxref\n${file.length}\n%%EOF\n`,
    'latin1',
  )
}
