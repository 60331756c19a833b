import * as XLSX from '@e965/xlsx'
import { expect, it } from 'vitest'
import { levels, makeWord, NUMBERING, numbered, parse } from '../../../test/documentFixture.ts'

it('reads Word documents', async () => {
  expect(await parse('报告.docx', await makeWord(['第一段', '第二段']))).toEqual({
    success: true,
    data: {
      documentType: 'word',
      text: '第一段\n\n第二段',
      summary: '已提取 Word 正文，约 8 字。',
      sections: [{ label: 'Word 正文', text: '第一段\n\n第二段' }],
    },
  })
  const poem = ['夜色落下来', '　　落在瓦上', '', '没有声音']
  expect((await parse('诗.docx', await makeWord(poem))).data!.text).toBe(poem.join('\n'))
  const scan = '<w:p><w:r><w:drawing><pic:pic/></w:drawing></w:r></w:p>'
  expect((await parse('a.docx', await makeWord([scan, scan]))).data).toEqual({
    documentType: 'word',
    text: '',
    summary: '未从 Word 中提取到可读文字。',
    sections: [],
  })
})

it('reads the gaps of a worksheet, which Word only underlines', async () => {
  const run = (content: string, line = 'single') => `<w:r><w:rPr><w:u w:val="${line}"/></w:rPr>${content}</w:r>`
  const blanks = (text: string) => `<w:t xml:space="preserve">${text}</w:t>`
  const worksheet = `<w:p><w:r>${blanks('The cat ')}</w:r>${run(blanks('      '))}<w:r>${blanks(' (sit). 姓名：')}</w:r>${run('<w:tab/>')}${run(blanks('　　'))}${run(blanks('  '), 'none')}${run(blanks(' 答案 '))}</w:p>`
  expect((await parse('练习.docx', await makeWord([worksheet]))).data!.text).toBe(
    'The cat ______ (sit). 姓名：____________   答案',
  )
})

it('reads the exponents of a physics paper, and what its questions point at', async () => {
  const run = (text: string, looks = '') => `<w:r><w:rPr>${looks}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  const raised = '<w:vertAlign w:val="superscript"/>'
  const dotted = '<w:em w:val="dot"/>'
  const lined = '<w:u w:val="single"/>'
  const paper = [
    `<w:p>${run('c=3×10')}${run('8', raised)}${run('m/s，e=1.6×10')}${run('-19', raised)}${run('C，1')}${run('st', raised)}</w:p>`,
    `<w:p>${run('当')}<w:r><w:object><v:shape><v:imagedata/></v:shape><o:OLEObject ProgID="Equation.DSMT4"/></w:object></w:r>${run('时，如图')}<w:r><w:drawing><pic:pic/></w:drawing></w:r></w:p>`,
    `<w:p>${run('叹', dotted)}<w:proofErr/>${run('惋', dotted)}${run('，')}${run('诣', dotted)}${run('太守。')}${run('鸡犬相闻', lined)}</w:p>`,
  ]
  expect((await parse('卷.docx', await makeWord([...paper, '策划线下活动']))).data!.text).toBe(
    'c=3×10⁸m/s，e=1.6×10⁻¹⁹C，1st\n\n当[公式图]时，如图[图]\n\n[加点：叹惋]，[加点：诣]太守。鸡犬相闻\n\n策划线下活动',
  )
  expect((await parse('卷.docx', await makeWord([...paper, '翻译画线句子。']))).data!.text).toContain(
    '太守。[画线：鸡犬相闻]',
  )
})

it('reads exponents that are only small and higher than their line, or raised by a style', async () => {
  const run = (text: string, looks = '') => `<w:r><w:rPr>${looks}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  const put = (move: number, size: number) => `<w:position w:val="${move}"/><w:sz w:val="${size}"/>`
  const [up, down] = [put(8, 19), put(-2, 19)]
  const style = (id: string, looks: string, rest = '') =>
    `<w:style w:type="${rest ? 'paragraph' : 'character'}" w:styleId="${id}"${rest}><w:rPr>${looks}</w:rPr></w:style>`
  const styles =
    style('Text', '<w:sz w:val="24"/>', ' w:default="1"') +
    style('Up', up) +
    style('Note', '<w:vertAlign w:val="superscript"/>')
  const lines = [
    [run('12.5×10') + run('3', up) + run('m') + run('3', '<w:rStyle w:val="Up"/>'), '12.5×10³m³'],
    [run('H') + run('2', down) + run('O，Ø20') + run('+0.02', up) + run('0', down), 'H₂O，Ø20(+0.02/0)'],
    [run('据统计') + run('1', '<w:rStyle w:val="Note"/>'), '据统计¹'],
    // A date beside a signature, a label alone, and the words of a PDF, which never stand quite on their line.
    [run('签字') + run('2027', put(8, 24)), '签字2027'],
    [run('1', up), '1'],
    [run('共') + run('365', put(2, 19)), '共365'],
  ] as const
  const { text } = (
    await parse(
      '粘贴.docx',
      await makeWord(
        lines.map(([words]) => `<w:p>${words}</w:p>`),
        { styles },
      ),
    )
  ).data!
  expect(text.split('\n\n')).toEqual(lines.map(([, told]) => told))
})

it('tells how far the sizes of a drawing may be off, and takes no formula for that', async () => {
  const run = (text: string, place = '') =>
    `<w:r><w:rPr>${place && `<w:vertAlign w:val="${place}script"/>`}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  /** "^" stands before what is raised, "_" before what is lowered. */
  const write = (line: string) =>
    `<w:p>${[...line.matchAll(/([\^_]?)([^_|^]+)/g)].map(([, sign, text]) => run(text!, sign && (sign === '^' ? 'super' : 'sub'))).join('')}</w:p>`
  const field = (says: string) =>
    `<w:r><w:fldChar w:fldCharType="begin"/><w:instrText>EQ ${says}</w:instrText><w:fldChar w:fldCharType="end"/></w:r>`
  const lines = [
    ['150^+1_0', '150(+1/0)'],
    ['Ø20^+0^.021_0| mm', 'Ø20(+0.021/0) mm'],
    ['80^+0.5_-0.2|，60_−1^0', '80(+0.5/-0.2)，60(0/−1)'],
    ['10^8|，H_2|O，x_1^2|，SO_4^2-|，NH_4^＋', '10⁸，H₂O，x₁²，SO₄²⁻，NH₄⁺'],
    ['v_0^2|，x_0^-1|，3^1_0|n，^0_-1|e，∫^0_-1', 'v₀²，x₀⁻¹，3¹₀n，⁰₋₁e，∫⁰₋₁'],
    ['a_n+1|=2a_n|+1，log_2|8，V_max', 'aₙ₊₁=2aₙ+1，log₂8，Vmax'],
    ['亮度比=10^0.4|，F×10^−0.4^m|，3^3.5|x，a^2/3|，10^Δm', '亮度比=10^0.4，F×10^(−0.4m)，3^(3.5)x，a^(2/3)，10^(Δm)'],
    ['售出1450^3,4|台，体重^0.425|，05^h|35^m|17^s|.3', '售出1450³,⁴台，体重^0.425，05ʰ35ᵐ17ˢ.3'],
    [
      '2^ nd|，5^th|，Ⅱ^°|，Win11^TM|，¥12^.90|，1450^[3,4]|，2026^注1',
      '2 nd，5th，Ⅱ°，Win11TM，¥12.90，1450[3,4]，2026注1',
    ],
  ] as const
  const fields = `<w:p>${run('Ø25')}${field(String.raw`\s(+0.025,0)`)}${run('，Ø26')}${field(String.raw`\a\al(+0.026, 0)`)}${run('，Ø6')}${field(String.raw`\o\ad(\s\up 9(0),\s\do 3(-0.1))`)}</w:p>`
  // Word's "双行合一", which it cuts at the middle.
  const two = (...texts: string[]) =>
    texts.map((text) => run(text).replace('<w:rPr>', '<w:rPr><w:eastAsianLayout w:id="-1" w:combine="1"/>')).join('')
  const joined = `<w:p>${run('Ø12')}${two('0     ', '-0.018')}${run('，Ø17')}${two('+0.0220     ')}${run(' mm，SO')}${two('2-4')}${run('，')}${two('甲方乙方')}${run('，')}${two('010-8888 010-9999')}</w:p>`
  const { text } = (await parse('图.docx', await makeWord([...lines.map(([line]) => write(line)), fields, joined])))
    .data!
  expect(text.split('\n\n')).toEqual([
    ...lines.map(([, told]) => told),
    'Ø25(+0.025/0)，Ø26(+0.026/0)，Ø6(0/-0.1)',
    'Ø12(0/-0.018)，Ø17(+0.022/0) mm，SO²⁻₄，甲方乙方，010-8888 010-9999',
  ])
})

it('tells figures that were crossed out from those in their place, also beside revisions', async () => {
  const run = (text: string, looks = '') => `<w:r><w:rPr>${looks}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  const [struck, double, off] = ['<w:strike/>', '<w:dstrike w:val="1"/>', '<w:strike w:val="0"/>']
  const weight = `<w:p>${run('G.W. ', off)}${run('8,', struck)}<w:proofErr/>${run('460', struck)}<w:ins w:author="a">${run('8,640')}</w:ins>${run(' KGS')}</w:p>`
  const code = `<w:p><w:hyperlink>${run('HS', double)}${run(' ', double)}${run('8517', double)}</w:hyperlink>${run('8504')}${run('40', struck)}</w:p>`
  const { text, sections } = (await parse('提单.docx', await makeWord([weight, code]))).data!
  expect(text).toBe('G.W. [划去：8,460]8,640 KGS\n\n[划去：HS 8517]8504[划去：40]')
  expect(sections.at(-1)).toEqual({ label: '修订', text: 'G.W. [划去：8,460][a新增：8,640] KGS' })
})

it('tells the red and highlighted words of a corrected essay beside its text, and of no letterhead or form', async () => {
  const run = (text: string, looks = '') => `<w:r><w:rPr>${looks}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  const red = '<w:color w:val="FF0000"/>'
  const deepRed = '<w:color w:val="C00000"/>'
  const yellow = '<w:highlight w:val="yellow"/>'
  const letter = [
    `<w:p>${run('某某市教育局文件', deepRed)}</w:p>`,
    `<w:p>${run('*', red)}${run('姓名：')}${run('（填全称）', '<w:color w:val="0070C0"/>')}</w:p>`,
  ]
  const essay = `<w:p>${run('Technology ')}${run('is', yellow)}${run(' R&amp;D, and ')}${run('a number ', red)}${run('of us', red)}${run(' like it.')}</w:p>`
  const read = async (...paragraphs: string[]) => (await parse('作文.docx', await makeWord(paragraphs))).data!
  expect((await read(...letter)).sections).toHaveLength(1)
  const { text, sections } = await read(...letter, essay)
  expect(text).toContain('Technology is R&D, and a number of us like it.')
  expect(sections.slice(1)).toEqual([
    {
      label: '标红和高亮',
      text: '[标红：某某市教育局文件]\nTechnology [标黄：is] R&D, and [标红：a number of us] like it.',
    },
  ])
  // Writer marks words with a ground, and people mark cells. Grey code, the white words of a badge and the head of a table are design.
  const shade = (fill: string) => `<w:shd w:val="clear" w:fill="${fill}"/>`
  const clause = `<w:p>${run('甲方')}${run('无息退还', shade('FFFF00'))}${run('npm', shade('EEEEEE'))}${run('机密', `<w:color w:val="FFFFFF"/>${shade('C00000')}`)}</w:p>`
  const row = (fill: string, ...cells: string[]) =>
    `<w:tr>${cells.map((text) => `<w:tc><w:tcPr>${fill && shade(fill)}</w:tcPr><w:p>${run(text)}</w:p></w:tc>`).join('')}</w:tr>`
  const table = (...rows: string[]) => `<w:tbl>${rows.join('')}</w:tbl>`
  const evidence = table(
    row('4472C4', '证据', '页码'),
    row('', '合同', '1'),
    row('FFFF00', '回单', '26'),
    row('', '函', '28'),
  )
  const form = table(row('', '申请表', ''), row('FFFF99', '姓名', '王丽'), row('FFFF99', '电话', '123'))
  expect((await read(clause, evidence, form)).sections.at(-1)).toEqual({
    label: '标红和高亮',
    text: '甲方[标黄：无息退还]npm机密\n[标黄：回单 | 26]',
  })
  const handout = Array<string>(60).fill(essay)
  expect((await read(...handout)).sections.some(({ label }) => label === '标红和高亮')).toBe(false)
})

it('reads what pages have above and below their text, once and without page numbers', async () => {
  const line = (...parts: string[]) =>
    `<w:p>${parts.map((text) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`).join('<w:r><w:tab/></w:r>')}</w:p>`
  const box = `<w:p><w:r><w:pict><w:txbxContent>${line('SC-00417')}</w:txbxContent></w:pict></w:r></w:p>`
  const cells = ['发票号', 'INV-2027/0087'].map((text) => `<w:tc>${line(text)}</w:tc>`).join('')
  const use = (kind: string, type: string, name: string) => `<w:${kind}Reference w:type="${type}" r:id="${name}"/>`
  const section = `<w:sectPr>${use('header', 'default', 'header1')}${use('header', 'first', 'header2')}${use('header', 'even', 'header3')}${use('footer', 'default', 'footer1')}<w:titlePg/></w:sectPr>`
  const parts = {
    header1: `${line('M&amp;M 贸易', '', '第 1 页 共 3 页')}<w:tbl><w:tr>${cells}</w:tr></w:tbl>`,
    header2: line('M&amp;M 贸易') + box,
    header3: line('旧抬头'),
    header4: line('没有人用'),
    footer1: `${line('账号 0076 5432')}${['- 2 -', 'Page 1 of 3', '1/3', '共3页，第1页'].map((text) => line(text)).join('')}`,
  }
  const { text, sections } = (await parse('发票.docx', await makeWord(['合计', section], parts))).data!
  const header = 'M&M 贸易\n发票号 INV-2027/0087\nSC-00417'
  expect(text).toBe(`页眉：${header}\n\n合计\n\n页脚：账号 0076 5432`)
  expect(sections).toEqual([
    { label: '页眉', text: header },
    { label: 'Word 正文', text: '合计' },
    { label: '页脚', text: '账号 0076 5432' },
  ])
  const scan = '<w:p><w:r><w:drawing><pic:pic/></w:drawing></w:r></w:p>'
  expect((await parse('扫描.docx', await makeWord([scan, section], parts))).data).toMatchObject({
    text: '',
    sections: [],
  })
})

const STYLES = `<w:style w:type="paragraph" w:styleId="Title1"><w:pPr><w:numPr><w:numId w:val="4"/></w:numPr></w:pPr></w:style>
  <w:style w:type="paragraph" w:styleId="Title2"><w:basedOn w:val="Title1"/></w:style><w:style w:type="paragraph" w:styleId="Plain"><w:basedOn w:val="Title1"/><w:pPr><w:numPr><w:numId w:val="0"/></w:numPr></w:pPr></w:style>`
const styled = (text: string, style: string, more = '') =>
  `<w:p><w:pPr><w:pStyle w:val="${style}"/>${more}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`

it('writes the numbers that Word puts before paragraphs', async () => {
  const word = await makeWord(
    [
      numbered('甲', 0),
      numbered('乙', 1),
      numbered('丙', 1),
      numbered('丁', 2),
      numbered('戊', 0),
      numbered('己', 1),
      numbered('庚', 0, 2),
      numbered('辛', 0),
      numbered('点', 0, 3),
      numbered('一', 1, 3),
      numbered('二', 1, 3),
      numbered('点', 0, 3),
      numbered('三', 1, 3),
      numbered('段', 2, 3),
      numbered('无', 0, 9),
      styled('子', 'Title1'),
      styled('丑', 'Title2'),
      styled('寅', 'Plain'),
      styled('卯', 'Title1', '<w:rPr><w:del/></w:rPr>'),
      styled('辰', 'Title1'),
      styled('', 'Title1', '<w:rPr><w:moveFrom/></w:rPr>').replace(
        '</w:pPr>',
        '</w:pPr><w:moveFrom>moved</w:moveFrom>',
      ),
      styled('巳', 'Title1'),
      numbered('午', 0, 5),
      '<w:p><w:pPr><w:framePr w:dropCap="drop" w:lines="3"/></w:pPr><w:r><w:t>晚</w:t></w:r></w:p>',
      '<w:p><w:r><w:t>上九点</w:t></w:r></w:p>',
    ],
    { numbering: NUMBERING, styles: STYLES },
  )
  expect((await parse('a.docx', word)).data!.text.split('\n\n')).toEqual([
    '第一条 甲',
    '1.1 乙',
    '1.2 丙',
    '(a) 丁',
    '第二条 戊',
    '2.1 己',
    '第九条 庚',
    '第十条 辛',
    '• 点',
    '  I、一',
    '  II、二',
    '• 点',
    '  I、三',
    '    [0001] 段',
    '无',
    '①子',
    '②丑',
    '寅',
    '③卯辰',
    '④（原⑥）巳',
    '一〇、午',
    '晚上九点',
  ])
})

it('tells the old number of a clause, too, once others were deleted or put in before it', async () => {
  const [put, took] = ['<w:ins w:author="陈"/>', '<w:del w:author="陈"/>']
  const unnumbered = '<w:pPrChange><w:pPr/></w:pPrChange>'
  /** "+" and "-" stand before new and deleted words, and for such an end of a paragraph; "#" before what has a number only now. */
  const write = (line: string) => {
    const [, change, words, end] = /^([+#-]?)(.*?)([+-]?)$/.exec(line)!
    const run = `<w:r><w:t>${words}</w:t></w:r>`
    const changed = { '+': put.replace('/>', `>${run}</w:ins>`), '-': took.replace('/>', `>${run}</w:del>`) }[change!]
    const mark = { '+': put, '-': took }[end!] ?? ''
    return `<w:p><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr><w:rPr>${mark}</w:rPr>${change === '#' ? unnumbered : ''}</w:pPr>${changed ?? run}</w:p>`
  }
  for (const [lines, told, changes] of [
    [
      ['违约的，按第三条赔偿', '-优先购买权-', '违约金'],
      ['第一条 违约的，按第三条赔偿', '第二条（原第三条） 违约金'],
      '[陈删除：第二条 优先购买权]',
    ],
    // From the end of the clause before it.
    [
      ['租金-', '-优先购买权', '违约金'],
      ['第一条 租金', '第二条（原第三条） 违约金'],
      '第一条 [陈删除：第二条 优先购买权]',
    ],
    // Typed behind a clause, and before one.
    [
      ['租金+', '+押金', '违约金'],
      ['第一条 租金', '第二条 押金', '第三条（原第二条） 违约金'],
      '第二条 [陈新增：押金]',
    ],
    [['+押金+', '租金'], ['第一条 押金', '第二条（原第一条） 租金'], '第一条 [陈新增：押金]'],
    [['-押金-', '+定金+', '租金'], ['第一条 定金', '第二条 租金'], '[陈删除：第一条 押金]\n第一条 [陈新增：定金]'],
    [['-押金-', '#定金', '租金'], ['第一条 定金', '第二条 租金'], '[陈删除：第一条 押金]'],
  ] as const) {
    const word = await makeWord(lines.map(write), { numbering: NUMBERING })
    const { text, sections } = (await parse('补充协议.docx', word)).data!
    expect([text.split('\n\n'), sections.at(-1)!.text]).toEqual([told, changes])
  }
})

it('numbers the sections of an English contract as Word does, and shows no level that only counts', async () => {
  const rules = [
    levels(['upperRoman', 'Article %1.'], ['decimalZero', 'Section %1.%2', '<w:isLgl/>']),
    levels(['decimal', '%1', '<w:rPr><w:vanish/></w:rPr>'], ['decimal', '%1-%2']),
  ]
  const numbering = rules
    .map(
      (lines, at) =>
        `<w:abstractNum w:abstractNumId="${at}">${lines}</w:abstractNum><w:num w:numId="${at + 1}"><w:abstractNumId w:val="${at}"/></w:num>`,
    )
    .join('')
  const word = await makeWord(
    [
      numbered('Payment', 0),
      numbered('Ven\u00addor no. HT\u20112026\u2011018', 1),
      numbered('绪论', 0, 2),
      numbered('图', 1, 2),
    ],
    { numbering },
  )
  expect((await parse('a.docx', word)).data!.text.split('\n\n')).toEqual([
    'Article I. Payment',
    'Section 1.01 Vendor no. HT-2026-018',
    '绪论',
    '1-1 图',
  ])
})

it('keeps the levels of an outline, from its first line on', async () => {
  const numbering = `<w:abstractNum w:abstractNumId="0">${levels(['decimal', '%1.'], ['decimal', '%2.'], ['bullet', '•'], ['bullet', ' '])}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`
  const points = [numbered('袖带大号', 1), numbered('带药盒', 0), numbered('电池', 1), numbered('4节', 2)]
  const row = `<w:tbl><w:tr><w:tc>${points.slice(2).join('')}</w:tc><w:tc>${points[1]}</w:tc></w:tr></w:tbl>`
  const word = await makeWord([...points, numbered('或 2 节大的', 3), row], { numbering })
  expect((await parse('提纲.docx', word)).data!.text.split('\n\n')).toEqual([
    '  1. 袖带大号',
    '1. 带药盒',
    '  1. 电池',
    '    • 4节',
    '      或 2 节大的',
    '2. 电池 • 4节\t2. 带药盒',
  ])
})

it('loses no words that Word wraps into something: spoken signs, fields, directions, symbols, text boxes', async () => {
  const run = (...parts: string[]) => `<w:r><w:rPr><w:b/></w:rPr>${parts.join('')}</w:r>`
  const text = (words: string) => `<w:t>${words}</w:t>`
  const ruby = (word: string, reading: string) =>
    run(`<w:ruby><w:rubyPr/><w:rt>${run(text(reading))}</w:rt><w:rubyBase>${run(text(word))}</w:rubyBase></w:ruby>`)
  const word = await makeWord([
    `<w:p>${ruby('𠮷田', 'よしだ')}${run(text('商事（乙）、'))}<w:fldSimple w:instr="MERGEFIELD 甲方">${run(text('吉野家'))}</w:fldSimple><w:bdo w:val="ltr">${run(text('（甲）'))}</w:bdo></w:p>`,
    `<w:p>${[
      String.raw`EQ \* jc2 \* "Font:MS 明朝" \* hps10 \o\ad(\s\up 9(かし),瑕疵)`,
      String.raw`eq \o\ac(○,印)`,
      String.raw`eq \o\ac(○,12)`,
      String.raw` EQ \f(a&amp;b,2)\r(3,x)`,
      'PAGE',
    ]
      .map(
        (says) =>
          `${run('<w:fldChar w:fldCharType="begin"/>')}${[...says.match(/.{1,7}/g)!].map((part) => run(`<w:instrText xml:space="preserve">${part}</w:instrText>`)).join('')}${run('<w:fldChar w:fldCharType="end"/>')}`,
      )
      .join(run(text('；')))}</w:p>`,
    `<w:p>${run(text('600'), '<w:sym w:font="宋体" w:char="00D7"/>', text('300'), '<w:sym w:font="Arial" w:char="F0B1"/>', text('2'))}</w:p>`,
    `<w:p>${run(text('0.10 '))}<w:r><w:rPr><w:rFonts w:ascii="Symbol"/></w:rPr>${text('\uf06d')}</w:r>${run(text('g/mL'))}</w:p>`,
    `<w:p>${run(`<mc:AlternateContent><mc:Choice><w:drawing><w:txbxContent><w:p>${run(text('盖章处'))}</w:p></w:txbxContent></w:drawing></mc:Choice><mc:Fallback><w:drawing/></mc:Fallback></mc:AlternateContent>`)}</w:p>`,
  ])
  expect((await parse('a.docx', word)).data!.text).toBe(
    '𠮷田（よしだ）商事（乙）、吉野家（甲）\n\n瑕疵（かし）；○印；⑫；(a&b)/2 ³√(x)；\n\n600×300±2\n\n0.10 μg/mL\n\n盖章处',
  )
})

it('tells where the links of a CV lead, and no address twice', async () => {
  const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
  const sign = (kind: string) => `<w:r><w:fldChar w:fldCharType="${kind}"/></w:r>`
  const link = (text: string, more = 'r:id="works"') => `<w:hyperlink ${more}>${run(text)}</w:hyperlink>`
  const field = (text: string, says: string) =>
    `${sign('begin')}<w:r><w:instrText>HYPERLINK ${says}</w:instrText></w:r>${sign('separate')}${run(text)}${sign('end')}`
  const told = '（链接：https://works.test/lin?a=1&b=2）'
  const lines = [
    [run('作品集：') + link('点击') + link('查看 ') + run('，欢迎指正'), `作品集：点击查看${told}，欢迎指正`],
    [run('官网：') + link('works.test/lin?a=1&amp;b=2'), '官网：works.test/lin?a=1&b=2'],
    [link('点击查看') + run(' https://works.test/lin?a=1&amp;b=2'), '点击查看 https://works.test/lin?a=1&b=2'],
    [link('第一章', 'w:anchor="_Toc1"') + field('第二章', String.raw`\l "_Toc2"`) + link(''), '第一章第二章'],
    [link('论文', 'r:id="site" w:anchor="/paper"'), '论文（链接：https://works.test/#/paper）'],
    [
      field('视频', '"https://v.test/1"') + field('来信', '"mailto:lin@v.test"'),
      '视频（链接：https://v.test/1）来信（链接：lin@v.test）',
    ],
    [field('lin@v.test', '"mailto:Lin@v.test"') + field('附件', '"D:\\\\a.pdf"'), 'lin@v.test附件'],
  ] as const
  const page = '<p>周报：<a href="https://v.test/2">原文</a></p>'
  const word = await makeWord([...lines.map(([line]) => `<w:p>${line}</w:p>`), '<w:altChunk r:id="page.html"/>'], {}, [
    ['works', 'https://works.test/lin?a=1&amp;b=2'],
    ['site', 'https://works.test/'],
    ['page.html', page],
  ])
  expect((await parse('简历.docx', word)).data!.text.split('\n\n')).toEqual([
    ...lines.map(([, text]) => text),
    '周报：原文（链接：https://v.test/2）',
  ])
})

it('reads the pages that web programs put into a document for Word to convert', async () => {
  const page = `<!DOCTYPE html><html><head><title>x</title><style>td{}</style></head><body><h2>周报</h2>
    <p>完成 <b>评审</b>，
    10<sup>3</sup>&nbsp;件 &amp; 更多<br>=3D3</p><ol><li>登录<ul><li>手机</li></ul></li><li>支付</li></ol>
    <table><tr><th>模块</th><th colspan=3D"2">张伟</th><th>完成</th></tr><tr><td rowspan=3D"2"><p>登=E5=BD=95</p></td><td>a</td><td>b</td><td>=
80%</td></tr><tr><td>c</td></tr></table></body></html>`
  const archive = `MIME-Version: 1.0\nContent-Type: multipart/related;\n    boundary="--=x"\n\n----=x\nContent-Type: text/html; charset="utf-8"\nContent-Transfer-Encoding: quoted-printable\n\n${page}\n\n----=x--`
  const word = await makeWord(['前言', '<w:altChunk r:id="page.mht"/>'], {}, [['page.mht', archive]])
  expect((await parse('周报.docx', word)).data!.text.split(/\n+/)).toEqual([
    '前言',
    '周报',
    '完成 评审， 10³\u00a0件 & 更多',
    '=3',
    '1. 登录',
    '  • 手机',
    '2. 支付',
    '模块\t张伟\t\t完成',
    '登录\ta\tb\t80%',
    '登录\tc',
  ])
})

it('leaves out what no page shows: hidden answers, and what a field reckons with', async () => {
  const run = (text: string, looks = '') =>
    `<w:r><w:rPr>${looks}</w:rPr>${text.startsWith('<') ? text : `<w:t>${text}</w:t>`}</w:r>`
  const field = (state: string) => run(`<w:fldChar w:fldCharType="${state}"/>`)
  const says = (text: string) => run(`<w:instrText>${text}</w:instrText>`)
  const merged = [field('begin'), says('MERGEFIELD 性别'), field('separate'), run('男'), field('end')].join('')
  const hidden = '<w:vanish/>'
  const word = await makeWord(
    [
      numbered('题', 0),
      `<w:p><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr><w:rPr>${hidden}</w:rPr></w:pPr>${run('答案：B', hidden)}</w:p>`,
      numbered('题', 0),
      `<w:p>${run('首都是')}${run('北京', hidden)}${run('。', '<w:vanish w:val="0"/>')}</w:p>`,
      `<w:p>${field('begin')}${says('IF ')}${merged}${says('="男" "')}${run('先生')}${says('" ""')}${field('separate')}${run('先生')}${field('end')}${run('您好')}</w:p>`,
      `<w:p>${field('begin')}${run('没有结束')}</w:p>`,
      `<w:p><w:pPr><w:pStyle w:val="Form"/></w:pPr>${run('窗体顶端')}</w:p>`,
      `<w:p><w:pPr><w:pStyle w:val="Form"/></w:pPr>${run('完', '<w:vanish w:val="0"/>')}</w:p>`,
    ],
    {
      numbering: NUMBERING,
      styles: `<w:style w:styleId="Top"><w:rPr>${hidden}</w:rPr></w:style><w:style w:styleId="Form"><w:basedOn w:val="Top"/></w:style>`,
    },
  )
  const { text, summary } = (await parse('卷.docx', word)).data!
  expect(text.split(/\n+/)).toEqual(['第一条 题', '第二条 题', '首都是。', '先生您好', '完'])
  expect(summary).toContain('文中有设为隐藏的文字')
})

it('gives the words of charts and diagrams, and titles that were drawn', async () => {
  const chart = (kind: string) => `<w:p><w:r><w:drawing><a:graphicData>${kind}</a:graphicData></w:drawing></w:r></w:p>`
  const word = await makeWord(
    [
      '<w:p><w:r><w:pict><v:textpath string="A&amp;B 简报"/></w:pict></w:r></w:p>',
      chart('<c:chart r:id="sales"/>'),
      chart('<dgm:relIds r:dm="people"/>'),
      chart('<c:chart r:id="gone"/>'),
    ],
    {
      sales: '<a:p><a:r><a:t>销售</a:t></a:r><a:r><a:t>额&lt;万</a:t></a:r></a:p><c:v>1月</c:v><c:v>95.5</c:v>',
      people: '<a:p/><a:p><a:r><a:t>经理</a:t></a:r></a:p><a:p><a:r><a:t>会计</a:t></a:r></a:p>',
    },
  )
  expect((await parse('a.docx', word)).data!.text.split(/\n+/)).toEqual([
    'A&B 简报',
    '[图：销售额<万，1月，95.5]',
    '[图：经理，会计]',
    '[图]',
  ])
})

it('tells which boxes of a form are ticked, and what was chosen', async () => {
  const sign = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
  const box = (isTicked: boolean) =>
    `<w:sdt><w:sdtPr><w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"><w14:checked w14:val="${Number(isTicked)}"/></w14:checkbox></w:sdtPr><w:sdtContent>${sign(isTicked ? '☒' : '☐')}</w:sdtContent></w:sdt>`
  const field = (state: string) =>
    `<w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:checkBox>${state}</w:checkBox></w:ffData></w:fldChar></w:r><w:r><w:instrText>FORMCHECKBOX</w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r>`
  const list = (chosen: string) =>
    `<w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:ddList>${chosen}<w:listEntry w:val="财务部"/><w:listEntry w:val="人事部"/></w:ddList></w:ffData></w:fldChar><w:instrText>FORMDROPDOWN</w:instrText><w:fldChar w:fldCharType="end"/></w:r>`
  const button =
    '<w:r><w:fldChar w:fldCharType="begin"/><w:instrText>MACROBUTTON NoMacro [填写姓名]</w:instrText><w:fldChar w:fldCharType="end"/></w:r>'
  const point = (sign: string, at: number) =>
    `<w:abstractNum w:abstractNumId="${at}"><w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/><w:lvlText w:val="${sign}"/><w:rPr><w:rFonts w:ascii="Wingdings"/></w:rPr></w:lvl></w:abstractNum><w:num w:numId="${at + 1}"><w:abstractNumId w:val="${at}"/></w:num>`
  const numbering = ['\uf06c', '\uf0fe', '\uf0a8', '★'].map(point).join('')
  const word = await makeWord(
    [
      `<w:p>${box(true)}${sign(' T/T ')}${box(false)}${sign(' L/C')}</w:p>`,
      `<w:p>${['<w:default w:val="1"/>', '<w:default w:val="1"/><w:checked w:val="0"/>', '<w:checked/>'].map((state, at) => field(state) + sign(String(at))).join('')}</w:p>`,
      `<w:p><w:r><w:sym w:font="Wingdings" w:char="F0FE"/><w:t>已付</w:t><w:sym w:font="Wingdings" w:char="F0A8"/><w:t>未付</w:t></w:r><w:r><w:rPr><w:rFonts w:ascii="Wingdings 2"/></w:rPr><w:t>\uf052\uf0a3</w:t></w:r></w:p>`,
      `<w:p><w:r><w:rPr><w:rFonts w:ascii="Wingdings"/></w:rPr><w:t>þ&amp;q对ð</w:t></w:r></w:p>`,
      `<w:p>${list('<w:result w:val="1"/>')}${sign('、')}${list('')}${button}</w:p>`,
      ...['电话', '电汇', '现金', '必备'].map((text, at) => numbered(text, 0, at + 1)),
    ],
    { numbering },
  )
  expect((await parse('a.docx', word)).data!.text.split('\n\n')).toEqual([
    '☒ T/T ☐ L/C',
    '☒0☐1☒2',
    '☑已付☐未付☑☐',
    '☑🕮☐对⇨',
    '人事部、财务部[填写姓名]',
    '• 电话',
    '☑ 电汇',
    '☐ 现金',
    '★ 必备',
  ])
})

it('tells of each row what stands beside several of them, and that a sum stands there once', async () => {
  // Some programs write that a cell is 0 columns wide.
  const cell = (text: string, merge = '') =>
    `<w:tc><w:tcPr><w:gridSpan w:val="0"/>${merge && `<w:vMerge${merge === 'goes on' ? '' : ' w:val="restart"'}/>`}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`
  const wide = '<w:tc><w:tcPr><w:gridSpan w:val="2"/></w:tcPr><w:p><w:r><w:t>小计</w:t></w:r></w:p></w:tc>'
  const plan = `&lt;${'每周一交书面材料，'.repeat(5)}`
  const rows = [
    cell('中文2310', 'begins') + cell('高强') + cell('600', 'begins') + cell(plan, 'begins'),
    cell('', 'goes on') + cell('陈芳') + cell('', 'goes on') + cell('', 'goes on'),
    wide + cell('', 'goes on'),
    cell('中文2311', 'begins') + cell('李勇') + cell('5'),
    cell('', 'goes on') + cell('马娟') + cell('6'),
  ]
  const word = await makeWord([`<w:tbl>${rows.map((row) => `<w:tr>${row}</w:tr>`).join('')}</w:tbl>`])
  expect((await parse('a.docx', word)).data!.text.split('\n')).toEqual([
    `中文2310\t高强\t600\t<${'每周一交书面材料，'.repeat(5)}`,
    `中文2310\t陈芳\t（与上格合并：600）\t（与上格合并：<每周一交书面材料，每周一交书面材料，每…）`,
    '小计\t\t（与上格合并：600）',
    '中文2311\t李勇\t5',
    '中文2311\t马娟\t6',
  ])
})

/** "花生酥*2" is merged over two columns. */
it.each([
  [
    '餐次 周一 周二 周三|第2周*4|午点 苹果 花生酥*2|人数 30 60*2',
    '餐次 周一 周二 周三|第2周|午点 苹果 花生酥 花生酥|人数 30 60',
  ],
  ['班次 小鸭班 小兔班 备注|上午 周敏*2 无', '班次 小鸭班 小兔班 备注|上午 周敏 周敏 无'],
  ['姓名 张伟 性别 男|住址 杭州*3', '姓名 张伟 性别 男|住址 杭州'],
  ['品名 规格 数量 金额|螺栓 M8 12 500|合计*3 500', '品名 规格 数量 金额|螺栓 M8 12 500|合计   500'],
])('tells what is merged across days or classes for each of them, and nothing else twice: %s', async (table, told) => {
  const rows = table.split('|').map((row) => {
    let next = 0
    return row.split(' ').map((cell) => {
      const [text, width = 1] = cell.split('*')
      next += Number(width)
      return { text: text!, width: Number(width), last: next - 1 }
    })
  })
  const sheet = XLSX.utils.aoa_to_sheet([])
  sheet['!merges'] = rows.flatMap((row, r) =>
    row.map(({ text, width, last }) => {
      const s = { r, c: last - width + 1 }
      XLSX.utils.sheet_add_aoa(sheet, [[text]], { origin: s })
      return { s, e: { r, c: last } }
    }),
  )
  const book = XLSX.write(XLSX.utils.book_new(sheet, '表'), { type: 'buffer', bookType: 'xlsx' }) as Buffer
  const cells = rows.map((row) =>
    row.map(
      ({ text, width }) =>
        `<w:tc><w:tcPr><w:gridSpan w:val="${width}"/></w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`,
    ),
  )
  const word = await makeWord([`<w:tbl>${cells.map((row) => `<w:tr>${row.join('')}</w:tr>`).join('')}</w:tbl>`])
  const lines = told.replaceAll('|', '\n').replaceAll(' ', '\t')
  expect((await parse('a.xlsx', book)).data!.text).toBe(`# 工作表 表\n${lines}`)
  expect((await parse('a.docx', word)).data!.text).toBe(lines)
})

it('keeps in its cell what has columns, tabs or boxes of its own, and rows that begin further right below their names', async () => {
  const cell = (...inside: string[]) => `<w:tc>${inside.join('')}</w:tc>`
  const text = (words: string) => `<w:p><w:r><w:t>${words}</w:t></w:r></w:p>`
  const row = (...cells: string[]) => `<w:tr>${cells.join('')}</w:tr>`
  const table = (...rows: string[]) => `<w:tbl>${rows.join('')}</w:tbl>`
  const inner = table(row(cell(text('品')), cell(text('量'))), row(cell(text('笔')), cell(text('3'))))
  const tab = '<w:p><w:r><w:t>男</w:t><w:tab/><w:t>女</w:t></w:r></w:p>'
  const box = `<w:p><w:r><w:t>签</w:t><w:pict><v:shape><v:textbox><w:txbxContent>${text('盖章')}</w:txbxContent></v:textbox></v:shape></w:pict><w:t>字</w:t></w:r></w:p>`
  const late = `<w:tr><w:trPr><w:gridBefore w:val="2"/></w:trPr>${cell(text('合计'))}</w:tr>`
  const word = await makeWord([
    table(row(cell(text('甲')), cell(inner, text('共一项')), cell(tab)), row(cell(box), cell(text('乙'))), late),
  ])
  expect((await parse('a.docx', word)).data!.text.split('\n')).toEqual([
    '甲\t品 | 量',
    '\t笔 | 3 共一项\t男 女',
    '签 盖章 字\t乙',
    '\t\t合计',
  ])
})

it('takes no paragraph for the head of a table because others have a tab', async () => {
  const tab = (before: string, after: string) => `<w:p><w:r><w:t>${before}</w:t><w:tab/><w:t>${after}</w:t></w:r></w:p>`
  const text = Array.from({ length: 12 }, (_, at) => `第${at + 1}段：${'细颗粒在汊道沉降，粗砂随主流下移。'.repeat(9)}`)
  const list = Array.from({ length: 90 }, (_, at) => ['王芳', '财务部', `1380013${8000 + at}`])
  const word = await makeWord([
    '由表1可知差异显著。',
    '',
    ...text,
    tab('R = a + b', '（5-1）'),
    tab('第一条', '总则'),
    ...text,
    ...[['姓名', '部门', '电话'], ...list].map(([name, ...more]) => tab(name!, more.join('</w:t><w:tab/><w:t>'))),
  ])
  const { sections } = (await parse('论文.docx', word)).data!
  expect(new Set(sections.map(({ head }) => head))).toEqual(new Set([undefined, '姓名\t部门\t电话']))
})

it("gives a table's rows as lines, equations as one types them, lines as they end, and notes and comments in their places", async () => {
  const cell = (...texts: string[]) =>
    `<w:tc>${texts.map((text) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`).join('')}</w:tc>`
  const sign = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`
  const fraction = `<m:f><m:num>${sign('a+b')}</m:num><m:den>${sign('c')}</m:den></m:f>`
  const root = `<m:rad><m:deg/><m:e><m:sSup><m:e>${sign('x')}</m:e><m:sup>${sign('(n)&lt;(2)')}</m:sup></m:sSup></m:e></m:rad>`
  const estimate = `<m:acc><m:e>${sign('y')}</m:e></m:acc>`
  const mean = `<m:bar><m:barPr><m:pos m:val="top"/></m:barPr><m:e>${sign('x')}</m:e></m:bar>`
  const word = await makeWord(
    [
      `<w:tbl><w:tr>${cell('品名')}${cell('售', '价')}</w:tr><w:tr>${cell('')}${cell('9')}</w:tr></w:tbl>`,
      `<w:tbl><w:tr>${cell('一页', '的边框')}</w:tr></w:tbl>`,
      `<w:p><w:r><w:t xml:space="preserve">由公式 </w:t></w:r><m:oMath>${fraction}</m:oMath><w:r><w:t xml:space="preserve"> 可得</w:t><w:br/><w:t>下一行</w:t><w:footnoteReference w:id="1"/><w:commentReference w:id="1"/><w:commentReference w:id="2"/></w:r></w:p>`,
      `<w:p><m:oMathPara><m:oMath>${root}</m:oMath></m:oMathPara></w:p>`,
      `<w:p><m:oMath><m:rad><m:deg>${sign('3')}</m:deg><m:e><m:sSub><m:e>${estimate}</m:e><m:sub>${sign('i')}</m:sub></m:sSub>${sign('−')}${mean}</m:e></m:rad></m:oMath></w:p>`,
    ],
    {
      footnotes: '<w:footnote w:id="1"><w:p><w:r><w:t>含税</w:t></w:r></w:p></w:footnote>',
      comments:
        '<w:comment w:id="1" w:author="M&amp;M"><w:p><w:r><w:t>哪一年？</w:t></w:r></w:p></w:comment><w:comment w:id="2"><w:p w14:paraId="1A"><w:r><w:t>含税？</w:t></w:r></w:p></w:comment>',
      commentsExtended: '<w15:commentEx w15:paraId="1A" w15:done="1"/><w15:commentEx w15:paraId="1B" w15:done="0"/>',
    },
  )
  expect((await parse('a.docx', word)).data!.text).toBe(
    '品名\t售 价\n\t9\n\n一页\n\n的边框\n\n由公式 (a+b)/c 可得\n下一行（注1：含税）（M&M 批注1：哪一年？）（批注2（已解决）：含税？）\n\n√(x^((n)<(2)))\n\n³√(y\u0302ᵢ−x\u0304)',
  )
})

it('writes equations on one line so that nobody reckons with other numbers', async () => {
  const run = (text: string, looks = '') => `<w:r><w:rPr>${looks}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  const sign = (text: string) => (text.startsWith('<') ? text : `<m:r><m:t>${text}</m:t></m:r>`)
  const math = (...parts: string[]) => `<m:oMath>${parts.map(sign).join('')}</m:oMath>`
  /** Its parts in their order, after what is said of it: `acc chr=̇`. */
  const make = (kind: string, parts: Record<string, string>) => {
    const [name, ...looks] = kind.split(' ')
    const said = looks.map((look) => look.replace(/(.+)=(.*)/, '<m:$1 m:val="$2"/>')).join('')
    const inside = Object.entries(parts).map(([part, text]) => `<m:${part}>${sign(text)}</m:${part}>`)
    return `<m:${name}><m:${name}Pr>${said}</m:${name}Pr>${inside.join('')}</m:${name}>`
  }
  const divide = (num: string, den: string) => make('f', { num, den })
  const raise = (e: string, sup: string) => make('sSup', { e, sup })
  const lower = (e: string, sub: string) => make('sSub', { e, sub })
  const line = (e: string) => make('bar pos=top', { e })
  const dot = (e: string) => make('acc chr=\u0307', { e })
  const half = divide('1', '2')
  /** "^" stands before what is raised. */
  const field = (says: string) =>
    `<w:r><w:fldChar w:fldCharType="begin"/></w:r>${['eq ', ...says.split('|')]
      .map(
        (part) =>
          `<w:r><w:rPr>${part.startsWith('^') ? '<w:vertAlign w:val="superscript"/>' : ''}</w:rPr><w:instrText>${part.replace('^', '')}</w:instrText></w:r>`,
      )
      .join('')}<w:r><w:fldChar w:fldCharType="end"/></w:r>`
  const lines = [
    [run('11/4=') + math('□', divide('□', '4')) + run('，3') + math(divide('(  )', '8')), '11/4=□ □/4，3 (  )/8'],
    [run('长') + math('1', half) + run('米，用去2') + math(divide('3', '5')) + run('米'), '长1 1/2米，用去2 3/5米'],
    [run('6÷') + math(divide('3', '4'), '÷', half) + run('，') + math(half, '+', half), '6÷(3/4)÷(1/2)，1/2+1/2'],
    [math('0.', dot('3')) + run('，') + math('0.', dot('1'), '4285', dot('7')), '0.3\u0307，0.1\u030742857\u0307'],
    [math('y=', half, 'x+', divide('1', '2x'), '−', divide('AB', 'AC'), 'c'), 'y=1/2 x+1/(2x)−(AB/AC)c'],
    [math(raise('e', '2x'), '+', lower('log', '2'), '8+', lower('m', 'A'), lower('v', 'A')), 'e²ˣ+log₂8+m_A v_A'],
    [
      math('2', make('rad', { deg: '3', e: 'x' }), '+', make('func', { fName: 'sin', e: divide('x', '2') })),
      '2 ³√(x)+sin (x/2)',
    ],
    [math('P(', line('AB'), ')≠P(', line('A'), line('B'), ')'), 'P((AB)\u0304)≠P(A\u0304B\u0304)'],
    [math(make('d', { e: make('f type=noBar', { num: '5', den: '2' }) }), '=10'), '(5 choose 2)=10'],
    [math(make('limUpp', { e: make('groupChr chr=⏞', { e: '2×⋯×2' }), lim: 'n' })), '(2×⋯×2)（共n个）'],
    [math('A', make('groupChr chr=→', { e: '加热' }), 'B'), 'A→^(加热)B'],
    [math(make('d begChr={ endChr=', { e: make('eqArr', { e: '−x,&amp;x&lt;0' }) })), '{−x,x<0'],
    [`<m:oMathPara>${math('x=1')}${math('y=2')}</m:oMathPara>`, 'x=1\ny=2'],
    [run('0.') + field(String.raw`\o(3,\s\up6(·))`) + run('，2') + field(String.raw`\f(3,5)`), '0.3\u0307，2 3/5'],
    [run('v') + field(String.raw`\o\al(2,0)`) + run('，') + field(String.raw`\f(n(n+1),x|^2|)`), 'v₀²，n(n+1)/x²'],
    [field(String.raw`\b\lc\{\rc\ (\a\vs4\al\co1(x+y=1,x-y=\f(1,2)))`) + run('，'), '{x+y=1; x-y=1/2，'],
    [field(String.raw`\x\to(x)=\i\su(i=1,n,x)\s\do2(i)`), 'x\u0304=∑_(i=1)ⁿ xᵢ'],
    [field(String.raw`\o(AB,\s\up6(→))\o(=,\s\up6(点燃))`), 'A\u20D7B\u20D7=^(点燃)'],
  ] as const
  const word = await makeWord(lines.map(([words]) => `<w:p>${words}</w:p>`))
  expect((await parse('试卷.docx', word)).data!.text.split('\n\n')).toEqual(lines.map(([, told]) => told))
})

it('numbers notes as Word does, by sections with their own signs, and tells deleted ones with the changes', async () => {
  const refer = (kind: string, id: number, sign = '') =>
    `<w:r><w:${kind}Reference${sign && ' w:customMarkFollows="1"'} w:id="${id}"/>${sign && `<w:t>${sign}</w:t>`}</w:r>`
  const section = (rules: string) => `<w:sectPr><w:footnotePr>${rules}</w:footnotePr></w:sectPr>`
  const note = (kind: string, id: number, text: string) =>
    `<w:${kind} w:id="${id}"><w:p><w:r><w:${kind}Ref/></w:r><w:r><w:t xml:space="preserve">${text}</w:t></w:r></w:p></w:${kind}>`
  const word = await makeWord(
    [
      `<w:p>${refer('footnote', 7)}<w:del w:author="王">${refer('footnote', 1)}</w:del>${refer('footnote', 2, '*')}</w:p>`,
      `<w:p><w:pPr>${section('')}</w:pPr>${refer('endnote', 1)}${refer('footnote', 3)}</w:p>`,
      `<w:p><w:pPr>${section('<w:numFmt w:val="decimalEnclosedCircleChinese"/><w:numStart w:val="2"/><w:numRestart w:val="eachSect"/>')}</w:pPr>${refer('footnote', 4)}${refer('endnote', 2)}</w:p>`,
      `<w:p>${refer('footnote', 5)}</w:p>${section('<w:numRestart w:val="eachPage"/>')}`,
    ],
    {
      settings: '<w:footnotePr><w:numStart w:val="36"/></w:footnotePr>',
      footnotes: ['删', '* 星', ' 乙', ' 丙', ' 丁', '', ' 甲']
        .map((text, at) => note('footnote', at + 1, text))
        .join(''),
      endnotes: note('endnote', 1, ' 子') + note('endnote', 2, ' 丑'),
    },
  )
  const { text, sections } = (await parse('a.docx', word)).data!
  expect(sections.at(-1)).toEqual({ label: '修订', text: '[王删除：（注：删）]*' })
  expect(text.split('\n\n')).toEqual([
    '（注36：甲）（注：* 星）*',
    '（尾注i：子）（注37：乙）',
    '（注②：丙）（尾注ii：丑）',
    '（注：丁）',
  ])
})

it('tells of what somebody changed in a table the whole row, behind the passage that holds it', async () => {
  const mark = (kind: string) => `<w:${kind} w:author="王"/>`
  const change = (kind: string, text: string) => `<w:${kind} w:author="王"><w:r>${text}</w:r></w:${kind}>`
  const [gone, come] = [
    (text: string) => change('del', `<w:delText>${text}</w:delText>`),
    (text: string) => change('ins', `<w:t>${text}</w:t>`),
  ]
  const row = (cells: string[], looks = '') =>
    `<w:tr><w:trPr>${looks}</w:trPr>${cells.map((text) => `<w:tc><w:p>${text.startsWith('<') ? text : `<w:r><w:t>${text}</w:t></w:r>`}</w:p></w:tc>`).join('')}</w:tr>`
  const rows = Array.from({ length: 150 }, (_, at) =>
    row([`DN${at}-PN16`, '50', at === 120 ? gone('4周') + come('6周') : '6周']),
  )
  rows.push(row(['旧', '20', '4周'].map(gone), mark('del')), row(['新', '50', '8周'].map(come), mark('ins')))
  const { sections } = (await parse('价.docx', await makeWord([`<w:tbl>${rows.join('')}</w:tbl>`]))).data!
  const told = sections.flatMap(({ label, text }, at) =>
    label === '修订' ? [{ text, before: sections[at - 1]!.text }] : [],
  )
  expect(told.map(({ text }) => text).join('\n')).toBe(
    'DN120-PN16 | 50 | [王删除：4周][王新增：6周]\n[王删除：旧 | 20 | 4周]\n[王新增：新 | 50 | 8周]',
  )
  expect(told[0]!.before).toContain('DN120-PN16\t50\t6周')
})
