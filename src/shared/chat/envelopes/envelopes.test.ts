import { describe, expect, it } from 'vitest'
import { measureComputing } from '../../../../test/computingTime.ts'
import { selectRelevantChunks } from '../passageChoice.ts'
import { cutText } from '../passageText.ts'
import { buildDocumentChunks } from '../passages.ts'
import type { ChatAttachment } from '../record.ts'
import { extractSearchTerms, scoreChunkText } from '../searchTerms.ts'
import {
  appendInjectedCloudMaterialMetadata,
  buildCloudMaterialAttachment,
  extractInjectedCloudMaterialPayload,
  normalizeCloudMaterial,
} from './cloudMaterials.ts'
import {
  buildAgentDelegationInstruction,
  extractInjectedAgentDelegationPayload,
  prependAgentDelegationInstruction,
  resolveExplicitNamedAgentMentions,
} from './delegation.ts'
import {
  buildInjectedDocumentMessage,
  extractInjectedDocumentPayload,
  findPartlySentDocuments,
  keepLikelyPassages,
} from './document.ts'
import {
  appendInjectedFileAttachmentMetadata,
  appendLinkOnlyDocumentUrlsToText,
  buildImageAttachmentUrlText,
  extractImageAttachmentsFromText,
  extractInjectedFileAttachmentPayload,
  extractInjectedImageAttachmentPayload,
} from './files.ts'
import {
  buildInlineAgentSentinel,
  buildInlineSkillSentinel,
  collectInlineAgentMentions,
  collectInlineSkills,
  splitInlineComposerSegments,
} from './inlineSentinels.ts'
import {
  appendInjectedChatAttachmentOrderMetadata,
  extractInjectedChatAttachmentOrderPayload,
  mergeAttachmentsByInjectedOrder,
} from './order.ts'
import { extractInjectedPreferredSkillsPayload, prependPreferredSkillsInstruction } from './skills.ts'

const attachment = (fields: Partial<ChatAttachment>): ChatAttachment => ({
  id: '',
  kind: 'document',
  name: '',
  mimeType: '',
  url: '',
  ...fields,
})
const pdf = (fields: Partial<ChatAttachment> = {}) => attachment({ name: 'a.pdf', ...fields })
const wrap = (kind: string, meta: string) => `[[QUELVAR_${kind}_START]]\n${meta}\n[[QUELVAR_${kind}_END]]`

describe('every reader', () => {
  const files = (items: string) => wrap('FILE_ATTACHMENTS', `FILE_ATTACHMENTS_META:${items}`)
  it('joins the envelopes of a turn, drops a damaged one and leaves one without an end', () => {
    const one = files('{"attachments":[{"name":"a.txt"},5,{"size":3}]}')
    const two = files('{"attachments":[{"url":"http://x.example/b.bin"}]}')
    const { cleanText, attachments } = extractInjectedFileAttachmentPayload(
      `x\n${one}\ny\n${files('{oops')}\n${two}[[QUELVAR_FILE_ATTACHMENTS_START]]z`,
    )
    expect(cleanText).toBe('x\n\n\ny\n\n\n\n[[QUELVAR_FILE_ATTACHMENTS_START]]z')
    expect(attachments.map(({ id }) => id)).toEqual([
      'file-attachment-0-a.txt',
      'file-attachment-0-https://x.example/b.bin',
    ])
  })
  it('hands a text without envelopes back as it is', () => {
    const text = '  a \r\n\n\n\nb '
    expect([
      extractInjectedFileAttachmentPayload(text).cleanText,
      extractInjectedChatAttachmentOrderPayload(text).cleanText,
      extractInjectedPreferredSkillsPayload(text).text,
      extractInjectedAgentDelegationPayload(text).text,
      extractInjectedDocumentPayload(text).userPrompt,
    ]).toEqual(Array.from({ length: 5 }, () => text))
  })
})

describe('passages of a document', () => {
  it('keeps short sections whole and cuts a text without sections into overlapping windows', () => {
    expect(
      buildDocumentChunks([{ label: 'P1', text: 'a' }, { text: ' \n' }, { text: 'c' }]).map(({ id, label }) => [
        id,
        label,
      ]),
    ).toEqual([
      ['document-chunk-0', 'P1'],
      ['document-chunk-2', '片段 3'],
    ])
    const text = Array.from({ length: 2500 }, (_, index) => String.fromCharCode(0x4e00 + index)).join('')
    expect(buildDocumentChunks([], text).map((chunk) => text.indexOf(chunk.text))).toEqual([0, 1020, 2040])
    expect(buildDocumentChunks([], text.slice(0, 1200)).map((chunk) => chunk.text.length)).toEqual([1200, 180])
  })
  it('searches for words, Chinese runs and their pieces, longest first', () => {
    expect(extractSearchTerms('A 天地玄黄宇宙洪 cat-x Cat')).toEqual([
      '天地玄黄宇宙洪',
      'cat',
      '天地',
      '地玄',
      '玄黄',
      '黄宇',
      '宇宙',
      '宙洪',
    ])
    expect(extractSearchTerms('李𠮷家')).toEqual(['李𠮷家', '李𠮷', '𠮷家'])
    const words = Array.from({ length: 110 }, (_, index) => 'a'.repeat(index + 3))
    expect(extractSearchTerms(words.join(' '))).toEqual(words.slice(10).reverse())
    expect(scoreChunkText('aaaa 天地', ['aa', '天地'])).toBe(6)
    const clause = scoreChunkText('5.3.2 坡道', ['5.3.2'])
    expect(['5. 3. 2 坡道', '5．3．2 坡道'].map((text) => scoreChunkText(text, ['5.3.2']))).toEqual([clause, clause])
  })
  it('takes a clause for one, and no level of significance', () => {
    expect(extractSearchTerms('请念第五章第二节第三条').slice(0, 3)).toEqual(['5.2.3', '第5章', '第3条'])
    expect(extractSearchTerms('3.2 要求 p<0.05、FC > 1.5 吗')).toEqual(['3.2', '要求', '05', 'fc'])
  })
  it.each([
    ['photosynthetic', 'the pho-\ntosynthetic rate'],
    ['MitoChondrial', 'mito\u00ADchon\u00AD\ndrial'],
    ['IC50', 'an IC₅₀ of 3 μM'],
    ['IC₅₀', 'an IC50 of 3 μM'],
    ['半饱和常数', '的 半 饱 和\n常 数 为'],
    ['陈\u3000芳', '2023010101012\t陈芳'],
    ['陈芳', '2023010101012\t陈  芳'],
  ])('finds what a paper parts at the end of a line, or writes smaller: %s', (question, text) => {
    const [longest] = extractSearchTerms(question)
    expect(scoreChunkText(text, [longest!])).toBeGreaterThan(0)
  })
  it.each([
    ['第四十五条怎么说？', ['第45条', '怎么说', '怎么', '么说']],
    ['第 ４５ 条和第3页，一个月', ['第45条', '第3页', '一个月', '一个', '个月']],
  ])('knows a clause by its number, however it is written: %s', (question, terms) => {
    expect(extractSearchTerms(question)).toEqual(terms)
    const [mention, clause, other] = ['按第四十五条怎么说怎么说', '保密\n　　第 45 条 保密', '四十五条怎么说'].map(
      (text) => scoreChunkText(text, terms),
    )
    expect([clause! > mention!, mention! > other!]).toEqual([true, true])
  })
  it('tells no half of a phone number or character', () => {
    expect(cutText('户主李𠮷，共五口', 5)).toBe('户主李…')
    expect(cutText('王伟 13010000000 李芳 13111234577', 25)).toBe('王伟 13010000000 李芳…')
    expect(cutText('王伟 13010000000 李芳', 15)).toBe('王伟 13010000000…')
  })

  it('takes the best passages that there is room for, in the order of the document, and its beginning without a question', () => {
    const document = {
      documentChunks: ['none', 'due', 'none', 'due due', 'due due'].map((text, index) => ({
        id: String(index),
        label: '',
        text,
      })),
    }
    const choose = (query: string) => selectRelevantChunks(document, query, 33).map(({ id }) => id)
    expect([choose('when due?'), choose('?'), choose('')]).toEqual([
      ['1', '3', '4'],
      ['0', '1', '2'],
      ['0', '1', '2'],
    ])
  })
  it('does not look for words that stand everywhere', () => {
    const documentChunks = [...Array(30).keys()].map((id) => ({
      id: String(id),
      label: '',
      text: `合同${id % 2 ? '合同' : ''}${id === 20 ? '价款' : ''}`,
    }))
    const choose = (query: string) => selectRelevantChunks({ documentChunks }, query, 30).map(({ id }) => id)
    expect([choose('总结这份合同'), choose('合同的价款')]).toEqual([
      ['0', '1', '2', '3'],
      ['0', '1', '2', '20'],
    ])
  })
  it('looks first for what few passages hold', () => {
    const common = '访：关于工作，你觉得什么是体面？'
    const texts = [common, common, common, '答：算法看我慢了就不派单。', common, common]
    const documentChunks = texts.map((text, id) => ({ id: String(id), label: '', text }))
    const [chosen] = selectRelevantChunks({ documentChunks }, '关于算法，他的原话是什么？', 25)
    expect(chosen?.id).toBe('3')
  })
  it.each([
    [
      '华联超市买的打印机是谁卖的',
      '华联超市\t打印机\t张伟',
      '华联超市\t考勤机\t李娜\n东方宾馆\t打印机\t李娜\n华联超市\t考勤机\t李娜',
    ],
    [
      'How many Bosch jigsaws do we have?',
      'Bosch\tjigsaw\t12',
      'Bosch\tdrill\t12\nMakita\tjigsaw\t12\nBosch\tdrill\t9',
    ],
    [
      '8月份宾馆买了什么',
      '2026-08-05\t宾馆\t白板',
      '2026-07-08\t宾馆\t白板\n2026-08-05\t书店\t白板\n2026-07-08\t宾馆\t柜子',
    ],
    ['6号楼302是谁', '6号楼\t302\t李娜', '16号楼\t302\t王强\n6号楼\t301\t张伟\n6号楼\t303\t赵敏'],
    ['Was steht in § 5?', '§ 5 Kaution', 'Was nach § 5 gilt, steht auch in § 15.'],
    ['What does section 14 say?', '14. Force Majeure', 'What section 4 says, say within 14 days'],
    ['Wer wohnt im Gartenweg 23?', 'Roth\tGartenweg 23', 'Koch\tGartenweg 123\nKlein\tGartenweg 235'],
    ['Wie viele Urlaubstage habe ich?', 'Der Jahresurlaub beträgt 30 Tage.', 'Wie viele Anträge habe ich gestellt?'],
  ])('finds for "%s" the row that holds most of it', (question, row, others) => {
    const documentChunks = [...Array(30).keys()].map((id) => ({
      id: String(id),
      label: '',
      text: id === 20 ? row : others,
    }))
    // Two of them fit, at most.
    expect(selectRelevantChunks({ documentChunks }, question, 40).map(({ id }) => id)).toContain('20')
  })
  it('leaves room for all rows that a question is about', () => {
    const others = [...Array(20).keys()].map((at) => `东方宾馆\t打印机\t${at + 100}`).join('\n')
    const documentChunks = [...Array(30).keys()].map((id) => ({
      id: String(id),
      label: '销售',
      head: '客户\t产品\t数量',
      text: id % 3 ? others : `${others}\n华联超市\t打印机\t${id}`,
    }))
    const choose = (question: string, room: number, chunks = documentChunks) =>
      selectRelevantChunks({ documentChunks: chunks }, question, room).map(({ id, label, text }) => [
        id,
        label,
        text.split('\n').at(-1),
      ])
    const rows = documentChunks
      .filter((_, id) => id % 3 === 0)
      .map(({ id }) => [id, '销售（部分行）', `华联超市\t打印机\t${id}`])
    expect(choose('华联超市一共买了多少', 500)).toEqual(rows)
    const withoutNames = documentChunks.map((chunk) => ({ ...chunk, head: '' }))
    expect(choose('华联超市一共买了多少', 400, withoutNames)).toEqual(rows)
    expect(choose('华联超市一共买了多少', 4000)[0]).toEqual(['0', '销售', '华联超市\t打印机\t0'])
    documentChunks[9]!.text += '\n华联超市\t文件柜\t9'
    expect(choose('总结一下这个文件', 500).map(([id]) => id)).toEqual(['0', '1'])
  })
  it.each<[names: string, row: (at: number) => readonly unknown[]]>([
    ['编号|名称|校准费', (at) => [`MIC-${at}`, '千分尺', 60 + at]],
    ['品名|数量|单价|金额', (at) => [`弯头${'甲乙丙丁'[at % 4]}`, 3 + (at % 9), 215, 645 + 215 * (at % 9)]],
    ['产品|2025|2026', (at) => [`塞规${'甲乙丙丁'[at % 4]}`, 300 + (at % 90), 800 + 37 * at]],
    ['款式|36|37|38', (at) => ['布鞋', 30 + (at % 9), 40 - (at % 7), 35 + (at % 5)]],
    ['单位|地址', (at) => [`第${'一二三四'[at % 4]}机械厂`, `${String.fromCodePoint(0x5000 + at)}港镇${at}号`]],
    ['姓名|性别|部门', (at) => [String.fromCodePoint(0x5000 + at), '男女'[at % 2], ['物流部', '质检部'][at % 2]]],
    ['姓名|周一|周二|周三', (at) => ['王敏', '早晚休'[at % 3], '早晚'[at % 2], '晚休早'[at % 3]]],
  ])('repeats "%s" above each passage of a list, and no row of one without names', (names, row) => {
    const rows = [...Array(400).keys()].map((at) => row(at).join('\t'))
    const head = names.replaceAll('|', '\t')
    const readHeads = (lines: readonly string[]) =>
      new Set(buildDocumentChunks([{ text: lines.join('\n') }]).map((chunk) => chunk.head))
    expect([readHeads([head, ...rows]), readHeads(rows)]).toEqual([new Set([undefined, head]), new Set([undefined])])
  })
  /** In each class are 40 pupils; three make a grade. What is told of the last one, and of the 39 above. */
  it.each<[names: string, key: (pupil: number, place: number) => string, last: string, above?: string]>([
    ['班级', (pupil, place) => (place ? '' : `${301 + pupil / 40}`), '306'],
    ['班级', (pupil, place) => (place ? '' : `3.${8 + pupil / 40}`), '3.13'],
    [
      '年级|班级',
      (pupil, place) => `${pupil < 120 ? '三' : '四'}年级|${place ? '' : ((pupil / 40) % 3) + 1}`,
      '四年级|3',
    ],
    [
      '年级|班级',
      (pupil, place) => `${pupil % 120 ? '' : 3 + pupil / 120}|${place ? '' : `${'甲乙丙'[(pupil / 40) % 3]}班`}`,
      '4|丙班',
    ],
    ['序号|班级', (pupil, place) => `${place + 1}|${place ? '' : 301 + pupil / 40}`, '40|306', '39|306'],
    // No class has a budget or a peanut twice, and who has no number doesn't get another one's.
    ['班级|经费', (pupil, place) => (place ? '|' : `${301 + pupil / 40}|${1500 + pupil}`), '306|'],
    ['经费', (pupil, place) => (place ? '' : `${1500 + pupil}元`), ''],
    ['过敏', (pupil, place) => (place ? '' : ['花生', '虾'][(pupil / 40) % 2]!), ''],
    ['过敏', (pupil) => ['花生', '花生', '虾', '牛奶'][pupil] ?? '', ''],
    ['学号', (pupil) => (pupil < 200 ? `${2026001 + pupil}` : ''), ''],
  ])(
    'tells of each pupil in a long list what stands once above empty cells in "%s", if it is theirs',
    (names, key, last, above = last) => {
      const rows = [...Array(240).keys()].map(
        (pupil) => `${key(pupil, pupil % 40)}|学生${pupil}|早餐和中餐|家长电话 ${13800000000 + pupil}`,
      )
      const text = [`${names}|姓名|用餐|电话`, ...rows, '||合计|240'].join('\n').replaceAll('|', '\t')
      const told = buildDocumentChunks([{ text }]).flatMap((chunk) => chunk.text.replaceAll('\t', '|').split('\n'))
      expect(told.slice(-3).map((row) => row.split(/\|?(?:学生|合计)/)[0])).toEqual([above, last, '|'])
    },
  )
  it.each(['I247.5/123', 'Q96-49/5'])('finds the one book of a catalogue with the shelf mark %s', (mark) => {
    const shelf = (id: number) => [...Array(9).keys()].map((place) => `I247.5/${id * 10 + place} Q96-49/${id + 100}`)
    const documentChunks = [...Array(30).keys()].map((id) => ({
      id: String(id),
      label: '',
      text: id === 20 ? `《城南旧事》 ${mark}` : shelf(id + 20).join('\n'),
    }))
    const [chosen] = selectRelevantChunks({ documentChunks }, `索书号${mark}是哪本书？`, 30)
    expect(chosen?.id).toBe('20')
  })
  it.each([
    ['HS 8517622990 退税率是多少？', '8517.62.29.90\t13%', '8517.62.29.91\t退税率'],
    ['No.8517.62.29.90 1200 件', '8517622990\t13%', '98517622990'],
    ['MSKU1628639 在哪', 'MSKU 162863-9', 'MSKU 162863-8 在哪'],
    ['账号 0076 5432 1000 8 是谁的', '0076543210008', '0076 5432 1000 9 是谁的'],
    ['183 7847 9249，133 0871 8332，185 2962 9523 是谁家', '18529629523', '18529629524 是谁家'],
    ['城南3-2-802和城北5-1-901过保了吗', '3-2-802', '2026-03-02 城南5-1-902 过保'],
    // Sizes and part numbers come in many signs, too.
    ['M8*25的螺栓还剩多少', 'M8×25', 'M8×250 Φ10M8×25 M18×25 的螺栓还剩多少'],
    ['60 x 40 x 5方管还有几根', '60*40*5', '60*40*50 160*40*5 方管还有几根'],
    ['11×3.55的O型圈', '11×3.55', '3.55\t211×3.55 的O型圈'],
    ['Φ12h7的销子', '⌀ 12H7', 'Φ12h70 φ2h7 的销子'],
    ['3/4"的球阀', '3/4”', '2026-3-4 1/4" 的球阀'],
    ['dn50的法兰，6306zz的轴承', 'DN 50 6306-ZZ', 'DN500 6306-2RS 的法兰的轴承'],
    ['1.5平方电线', '1.5平方', '1.5 1.5 21.5平方电线'],
    ['脚注37引的是谁的书？', '（注37：', '见注37，书37，（注3：）（注137：）'],
    ['第3条脚注引的是谁的书？', '（注③：', '见注3，谁的书？（注13：）'],
    // Neither days nor sums are codes.
    ['2026-1-25 的金额', '2026-1-25', '2026/12/5'],
    ['1200000元的金额', '金额', '1.200-000'],
  ])('finds the row for "%s", however its code is parted', (question, row, other) => {
    const documentChunks = [other, other, row, other].map((text, id) => ({ id: String(id), label: '', text }))
    const [chosen] = selectRelevantChunks({ documentChunks }, question, row.length + 4)
    expect(chosen?.id).toBe('2')
  })
  it.each([
    ['表 1-2对吗？', ['表1-2 尺寸', '壁厚\t3\n孔径\t5']],
    ['请总结表二', ['长度\t9', '宽度\t8\n表2 公差\n见图9。']],
    ['请解释附图９', ['[0089] 图9示出了弹性件。']],
    ['What does Fig. 9 show?', ['[0089] 图9示出了弹性件。']],
    ['附件2有没有风险', ['附件二：价目', '运费另计。']],
    ['请核对实施例11和权利要求1', ['1．一种吸盘。', '实施例11：加热。']],
    ['对比例1-2', ['对比例1 不加热。', '对比例2 冷却。']],
    ['第12题选什么', ['12．下列正确的是']],
    ['Summarize appendix c', ['Appendix C – Forms']],
    ['请问这张表一共有几行', ['1．一种吸盘。']],
  ])('gives what "%s" names by its number, and no place that only mentions it', (question, expected) => {
    const texts = [
      '1．一种吸盘。',
      '由表2、图9、附件二、实施例11和附录C可知，表1-2、表1和图1有误，参见\n表2。',
      '表1-2 尺寸',
      '壁厚\t3\n孔径\t5',
      '表1 材料\n钢\t2\n铝\t9',
      '如实施例1、对比例1和对比例2所述，12个月内',
      '长度\t9',
      '宽度\t8\n表2 公差\n见图9。',
      '[0088] 图1示出了9个孔。',
      '[0089] 图9示出了弹性件。',
      '实施例1：不加热。',
      '实施例11：加热。',
      '对比例1 不加热。',
      '对比例2 冷却。',
      '12．下列正确的是',
      '附件二：价目',
      '运费另计。',
      '附件三：名单',
      'See Appendix C.',
      'Appendix C – Forms',
      'Appendix D',
    ]
    const documentChunks = texts.map((text, id) => ({ id: String(id), label: '', text }))
    const room = expected.join('').length + 4 * expected.length
    expect(selectRelevantChunks({ documentChunks }, question, room).map(({ text }) => text)).toEqual(expected)
  })
  it('finds the ball valve among many parts of its size', () => {
    const documentChunks = [...Array(30).keys()].map((id) => ({
      id: String(id),
      label: '',
      text: `球阀\tDN${id === 20 ? 50 : 80}\n闸阀\tDN50\n球阀\tDN100`,
    }))
    const [chosen] = selectRelevantChunks({ documentChunks }, 'DN50的球阀还有几个', 30)
    expect(chosen?.id).toBe('20')
  })
  it('gives the points of a clause that stand on the next page', () => {
    const documentChunks = [...Array(30).keys()].map((id) => ({
      id: String(id),
      label: '',
      text: id === 21 ? '1 坡道净宽不小于0.90m；\n6.1.21 走道应通风。' : `6.1.${id} 走道有下列要求：`,
    }))
    const chosen = selectRelevantChunks({ documentChunks }, '6.1.20条有哪些要求', 60)
    expect(chosen.map(({ id }) => id)).toEqual(['20', '21'])
  })
  it('finds each of several parts that somebody wants in one size', () => {
    const wanted = new Map([
      [10, '角阀'],
      [20, '铜球阀'],
    ])
    const documentChunks = [...Array(30).keys()].map((id) => ({
      id: String(id),
      label: '',
      text: `角阀\tDN50\n铜球阀\tDN50\n${wanted.get(id) ?? '闸阀'}\tDN20`,
    }))
    const chosen = selectRelevantChunks({ documentChunks }, '角阀 铜球阀DN20的批发价', 60)
    expect(chosen.map(({ id }) => id)).toEqual(['10', '20'])
  })
  it('gives all that tells the drafts of an essay apart, or says that there is no room for it', () => {
    const NAMES = ['v1', 'v2', 'v3', 'v3_final', 'v3_final(2)']
    const compare = (names: string[], pages: number) => {
      const drafts = names.map((name) =>
        pdf({
          name,
          documentChunks: [...Array(pages).keys()].map((page) => ({
            id: String(page),
            label: 'p',
            text: `${page}. ${'I listen to steel. '.repeat(40)}\nIt sings.\nThe end of page ${page} in ${name}.`,
          })),
        }),
      )
      const attachments = [...drafts, pdf({ name: '成绩单.pdf' })]
      const message = buildInjectedDocumentMessage('哪里改了？', attachments)
      return {
        ends: message.match(/The end of page \d+ in .*\./g)!.length,
        named: message.match(/（同文件 1：\d+\. I listen to steel\. .*…）/g)?.length ?? 0,
        warnings: message.match(/各版的不同没有列全/g)?.length ?? 0,
        cut: findPartlySentDocuments(attachments).size,
      }
    }
    expect(compare(NAMES.slice(3), 4)).toEqual({ ends: 8, named: 0, warnings: 0, cut: 0 })
    expect(compare(NAMES, 5)).toEqual({ ends: 25, named: 20, warnings: 0, cut: 0 })
    expect(compare(NAMES, 14)).toMatchObject({ named: 0, warnings: 5, cut: 5 })
  })
  it('parts the room evenly, gives what a short document leaves to the others, and says what is missing', () => {
    const write = (sign: string, pages = 40) =>
      [...Array(pages).keys()].map((id) => ({ id: String(id), label: 'p', text: sign.repeat(1000) }))
    const documents = [write('x'), write('y', 1), write('z')].map((documentChunks, index) =>
      pdf({ name: `${index + 1}.pdf`, documentChunks }),
    )
    const text = buildInjectedDocumentMessage(' q ', [...documents, pdf({ linkOnly: true, name: 'big.pdf' })])
    const blocks = text
      .slice(text.indexOf('文件 1'), text.indexOf('\n[[QUELVAR_DOCUMENT_CONTEXT_END'))
      .split(/\n(?=文件 )/)
    expect(blocks.map((block) => Math.round(block.length / 100))).toEqual([54, 10, 54])
    expect(blocks.map((block) => /以下为全文 40,000 字中的 5,3\d\d 字\n.*\n相关文字片段：/.test(block))).toEqual([
      true,
      false,
      true,
    ])
    expect(
      [...findPartlySentDocuments(documents)].map(([{ name }, { part, whole }]) => [
        name,
        Math.round(part / 100),
        whole,
      ]),
    ).toEqual([
      ['1.pdf', 53, 40_000],
      ['3.pdf', 53, 40_000],
    ])
    expect(extractInjectedDocumentPayload(text).attachments.map(({ name }) => name)).toEqual([
      '1.pdf',
      '2.pdf',
      '3.pdf',
    ])

    const [kept, short] = keepLikelyPassages(documents, 'q')
    expect([kept!.documentChunks!.length, kept!.unreadLength, short === documents[1]]).toEqual([
      6,
      expect.closeTo(34_700, -2),
      true,
    ])

    const many = buildInjectedDocumentMessage(
      'q',
      [...Array(100).keys()].map((id) => pdf({ name: `${id}.pdf`, documentChunks: write('x') })),
    )
    expect(many.slice(many.indexOf('文件 1'), many.indexOf('\n[[QUELVAR_DOCUMENT_CONTEXT_END')).length).toBeLessThan(
      12_100,
    )
  })
  it('says of a sheet near the limit that only a part of it is sent whenever a row stays behind, also without a question', () => {
    const head = '日期\t客户\t品名\t规格\t单位\t数量\t含税单价\t金额\t经手人\t备注'.repeat(3)
    const cards = [...Array(40).keys()].map((more) => {
      const rows = [...Array(350 + more).keys()].map((row) => `${1000 + row}\t${'货'.repeat(22)}`)
      const documentChunks = [...Array(Math.ceil(rows.length / 30)).keys()].map((at) => ({
        id: String(at),
        label: `《流水》 › ${at + 1}月`,
        head: at > 0 ? head : '',
        text: rows.slice(30 * at, 30 * at + 30).join('\n'),
      }))
      const sheet = pdf({ name: '流水.xlsx', documentChunks })
      const isPart = findPartlySentDocuments([sheet]).has(sheet)
      for (const question of ['', '一共多少']) {
        const message = buildInjectedDocumentMessage(question, [sheet])
        expect([message.includes('以下为全文'), rows.some((row) => !message.includes(row))]).toEqual([isPart, isPart])
      }
      return isPart
    })
    expect(new Set(cards).size).toBe(2)
  })
  it.each([
    [36, 36],
    [70, 0],
  ])('gives the beginning of each of %i applications, or says that there is no room for one', (count, least) => {
    const phones = [...Array(count).keys()].map((at) => `138${10_000_000 + at}`)
    const write = (at: number) => `2019.04-2023.03\t贸易公司\t会计\n${`负责${at}组的对账和报税。`.repeat(40)}`
    const text = buildInjectedDocumentMessage(
      '每个人的手机号列出来，谁做过会计？',
      phones.map((phone, at) =>
        pdf({
          name: `应聘者${at}_会计_简历.docx`,
          extractedSummary: '已提取 Word 正文，约 557 字。',
          documentChunks: [{ id: '0', label: 'Word 正文（1）', text: `应聘者${at}\n手机：${phone}\n${write(at)}` }],
        }),
      ),
    )
    const shown = phones.filter((phone) => text.includes(phone)).length
    const told = text.split('这里放不下它的文字，请先按 url 读取原文件').length - 1
    expect(shown).toBeGreaterThanOrEqual(least)
    expect(shown + told).toBe(Math.min(count, 60))
    expect(text).toContain('有些文件只有一部分文字')
  })
  it('gives of many documents what the question asks for, and most of the one that it names', () => {
    const write = (name: string, ...texts: string[]) =>
      pdf({ name, documentChunks: texts.map((text, at) => ({ id: String(at), label: 'p', text })) })
    const work = (at: number) => `负责${at}组的对账。`.repeat(40)
    const people = [...Array(40).keys()].map((at) => (at === 30 ? '王丽' : `应聘者${at}`))
    const applications = people.map((name, at) =>
      write(
        `${name}_会计.docx`,
        `${name}\n${work(at)}\n${at % 9 ? '英' : '日'}语${at}级。\n${work(at)}\n月薪${at}千元`,
      ),
    )
    const months = [...Array(12).keys()].map((at) =>
      write(
        `销售_2026${String(at + 1).padStart(2, '0')}.xlsx`,
        ...['上', '中', '下'].map((part) => `${part}旬\t${'台灯\t2\n'.repeat(150)}${at + 1}月${part}旬完`),
      ),
    )
    const rows = [...Array(1600).keys()].map((at) => (at === 1300 ? '运费\tfreight' : `零件${at}\tpart number ${at}`))
    const glossary = [...Array(40).keys()].map((at) => rows.slice(at * 40, at * 40 + 40).join('\n'))
    for (const [question, documents, expected] of [
      ['谁会日语？', applications, [0, 9, 18, 27, 36].map((at) => `日语${at}级。`)],
      ['王丽怎么样？', applications, [`王丽\n${work(30)}\n英语30级。\n${work(30)}\n月薪30千元`]],
      ['5月哪天卖得最好？', months, ['5月上旬完', '5月中旬完', '5月下旬完']],
      [
        '把第3条译成英文',
        [write('合同.docx', '第3条 运费由乙方承担。'), write('词表.xlsx', ...glossary)],
        [rows[1300]!],
      ],
    ] as const) {
      const message = buildInjectedDocumentMessage(question, documents)
      expect(expected.filter((text) => !message.includes(text))).toEqual([])
    }
  })
  const makeSheet = (rows: readonly string[]) => {
    const text = ['编号\t客户\t余额\t跟进', ...rows].join('\n')
    return pdf({ name: '客户.xlsx', documentChunks: buildDocumentChunks([{ label: '客户', text }]) })
  }
  it.each([20, 50])('gives the row of a client from each of %i sheets, however long it is', (count) => {
    const sheets = [...Array(count).keys()].map((sheet) =>
      makeSheet(
        [...Array(200).keys()].map((at) =>
          at === 120 ? `K${sheet}\t李四海\t5\t${'希望尽快交货，'.repeat(60)}` : `${at}\t客户${at}\t1\t希望尽快交货`,
        ),
      ),
    )
    expect(buildInjectedDocumentMessage('李四海的余额是多少', sheets).match(/^K\d+\t李四海\t5/gm)).toHaveLength(count)
  })
  it('gives as many rows of each client that is asked for, and is soon done with a pasted list of them', () => {
    const names = ['王丽', '李静']
    const sheet = makeSheet(
      [...Array(9000).keys()].map((at) => `${at}\t${names[at % 10] ?? `客户${at}`}\t${at}.50\t江宁路支行营业部`),
    )
    for (const question of ['分别统计王丽的存款，李静的存款', '扣除王丽的部分，李静还有多少']) {
      const text = buildInjectedDocumentMessage(question, [sheet])
      const [one, other] = names.map((name) => text.split(`\t${name}\t`).length)
      expect(Math.abs(one! - other!)).toBeLessThan(5)
    }
    const list = [...Array(7000).keys()].map((at) => `客户${at}`).join('\n')
    expect(measureComputing(() => buildInjectedDocumentMessage(list, [sheet]))).toBeLessThan(2_000)
  })
  it('tells of a document without text, and of a turn without a question', () => {
    const text = buildInjectedDocumentMessage('', [pdf({ parseWarning: 'scan' })])
    expect(text).toContain('已收到文档，可以继续提问')
    expect(text).toContain('文件 1：a.pdf\n相关文字片段：\n- scan\n')
    expect(text).toContain('_START]]\n\n[[QUELVAR_USER_PROMPT_END]]')
    expect(extractInjectedDocumentPayload(text)).toMatchObject({
      hasEnvelope: true,
      userPrompt: '',
      attachments: [{ id: 'document-attachment-0-a.pdf' }],
    })
    const [context, prompt] = text.split(/\n(?=\[\[QUELVAR_USER_PROMPT_START)/)
    expect(extractInjectedDocumentPayload(`${prompt}\n${context}`)).toMatchObject({
      hasEnvelope: false,
      userPrompt: `${prompt}\n${context}`,
    })
  })
})

describe('files and pictures', () => {
  it('removes the link lines of the files that it brings back, and no others', () => {
    const big = pdf({ name: '终稿：big.pdf', url: 'http://x.example/big', linkOnly: true })
    const typed = 'see: https://x.example/big\nother：https://x.example/other'
    const text = appendInjectedFileAttachmentMetadata(appendLinkOnlyDocumentUrlsToText(typed, [big, big]), [big])
    expect(text).toContain('\n\n终稿：big.pdf：https://x.example/big\n[[')
    for (const side of ['page', 'host'] as const) {
      const { cleanText, attachments } = extractInjectedFileAttachmentPayload(text, side)
      expect(cleanText).toBe(typed)
      expect(attachments).toMatchObject([{ url: 'https://x.example/big', documentType: 'file', iconName: 'icon-pdf' }])
    }
  })
  it('finds the pictures that a user names outside of code, and takes nothing away but what was put behind the words', () => {
    const typed = [
      'look at https://x.example/in.png, please',
      '<http://x.example/%E6%B5%B7.jpg?v=1>。',
      '![cat]( https://x.example/cat.webp "t" ) and ![no](https://x.example/no.txt)',
      'https://x.example/cat.webp',
      'https://x.example/images/icon_file_pdf.png',
      'https://x.example/a.png.txt',
      '```json',
      '["https://x.example/code.png"]',
      '```',
      '`https://x.example/span.png`',
    ].join('\n')
    const { cleanText, attachments } = extractImageAttachmentsFromText(
      `${typed}\n\nhttps://x.example/in.png\nhttps://x.example/cat.webp`,
      ['https://x.example/in.png', 'https://x.example/cat.webp'],
    )
    expect(attachments.map(({ name, mimeType }) => [name, mimeType])).toEqual([
      ['cat', 'image/webp'],
      ['in.png', 'image/png'],
      ['海.jpg', 'image/jpeg'],
    ])
    expect(cleanText).toBe(typed)
  })
  it('an attached picture is one, also behind code that nobody closed', () => {
    const url = 'https://x.example/a.png'
    const typed = '```js\nlet a = 1\n报错见图'
    expect(extractImageAttachmentsFromText(`${typed}\n\n${url}`, [url])).toMatchObject({
      cleanText: typed,
      attachments: [{ url }],
    })
  })
  it('gives the agent web addresses only, each once', () => {
    const picture = attachment({ kind: 'image', name: 'a.png', url: 'http://x.example/a.png' })
    expect(
      buildImageAttachmentUrlText([picture, picture, { ...picture, url: '', dataUrl: 'data:image/png;base64,AA' }]),
    ).toBe('https://x.example/a.png')
  })
  it('bring back a picture with a quote in its name', () => {
    const line = buildImageAttachmentUrlText([attachment({ kind: 'image', url: "https://x.example/Tom's photo.png" })])
    expect(extractImageAttachmentsFromText(`hi\n\n${line}`, [line])).toMatchObject({
      cleanText: 'hi',
      attachments: [{ name: "Tom's photo.png", url: line }],
    })
  })
  it('still reads the image envelope of older turns', () => {
    const meta =
      'IMAGE_ATTACHMENTS_META:{"attachments":[{"dataUrl":"data:image/png;base64,AA"},{"url":"http://x.example/a"}]}\nignored'
    expect(extractInjectedImageAttachmentPayload(wrap('IMAGE_ATTACHMENTS', meta))).toEqual({
      hasEnvelope: true,
      cleanText: '',
      attachments: [
        {
          id: 'image-attachment-1-https://x.example/a',
          kind: 'image',
          name: '',
          mimeType: 'image/png',
          size: 0,
          url: 'https://x.example/a',
        },
      ],
    })
  })
})

describe('cloud materials', () => {
  it.each([
    [{ id: '0' }, undefined],
    [{ cloudMaterialId: '', materialId: 7 }, undefined],
    [
      { id: 7, type: 'VIDEO' },
      { id: '7', name: '云端素材 7', assetType: 'Video' },
    ],
    [
      { assetsId: 'x', name: 'n', assetType: 'gif', url: 'local' },
      { id: 'x', name: 'n', assetType: 'Image', ossUrl: 'local' },
    ],
  ])('reads %j', (source, material) => {
    const found = normalizeCloudMaterial(source)
    if (material) expect(found).toMatchObject(material)
    else expect(found).toBeUndefined()
  })
  it('names each material once, with its address only when that is a web address', () => {
    const items = [
      buildCloudMaterialAttachment({ id: 1, name: 'a', assetType: 'audio', url: 'http://x.example/a' })!,
      { id: 2, url: 'local' },
      { id: 1 },
    ]
    const text = appendInjectedCloudMaterialMetadata('\n  hi\n', items)
    expect(text).toMatch(/^ {2}hi\n\[\[/)
    expect(text).toContain(
      '[[QUELVAR_CLOUD_MATERIALS_START]]\nCLOUD_MATERIALS_META:{"referenceMode":"assetsId","assetsId":["1","2"],"materials":[{"assetsId":"1",',
    )
    expect(text).toContain(
      '\n素材1：assetsId=1，名称=a，类型=Audio，ossUrl=http://x.example/a\n素材2：assetsId=2，名称=云端素材 2，类型=Image\n[[',
    )
    expect(extractInjectedCloudMaterialPayload(text, 'host').materials[0]).toEqual({
      id: '1',
      assetsId: '1',
      name: 'a',
      assetType: 'Audio',
      ossUrl: 'https://x.example/a',
    })
    expect(extractInjectedCloudMaterialPayload(text).materials[0]).toMatchObject({ ossUrl: 'http://x.example/a' })
  })
  it('reads a list of bare ids', () => {
    const text = wrap('CLOUD_MATERIALS', 'CLOUD_MATERIALS_META:{"assetsId":[3,"3",4]}')
    for (const side of ['page', 'host'] as const) {
      expect(extractInjectedCloudMaterialPayload(text, side).materials.map(({ name }) => name)).toEqual([
        '云端素材 3',
        '云端素材 4',
      ])
    }
  })
})

describe('pills and mentions', () => {
  it.each([
    [buildInlineSkillSentinel({ slug: 'pdf' }), '[[SKILL_INLINE:pdf|pdf]]'],
    [buildInlineSkillSentinel({ name: 'A|B]\nC' }), '[[SKILL_INLINE:|AB C]]'],
    [buildInlineSkillSentinel({}), ''],
    [buildInlineAgentSentinel({ id: 'w', displayName: 'Writer' }), '[[AGENT_INLINE:w|Writer]]'],
    [buildInlineAgentSentinel({ name: 'nobody' }), ''],
  ])('writes %j', (sentinel, expected) => {
    expect(sentinel).toBe(expected)
  })
  it('splits composer text at its pills', () => {
    const text = 'a[[AGENT_INLINE:x|X]][[SKILL_INLINE:s|]]b[[AGENT_INLINE:x|Y]][[AGENT_INLINE:z| ]]'
    expect(splitInlineComposerSegments(text)).toEqual([
      { type: 'text', text: 'a' },
      { type: 'agent', agentId: 'x', name: 'X' },
      { type: 'skill', slug: 's', title: 's' },
      { type: 'text', text: 'b' },
      { type: 'agent', agentId: 'x', name: 'Y' },
      { type: 'agent', agentId: 'z', name: '' },
    ])
    expect(collectInlineAgentMentions(text)).toEqual([
      { agentId: 'x', name: 'X' },
      { agentId: 'z', name: 'z' },
    ])
    expect(collectInlineSkills(`${text}[[SKILL_INLINE:s|T]]`)).toEqual([{ slug: 's', title: 's' }])
  })
  it.each([
    ['请 @ 「writer」 help', ['Writer']],
    ['让写作助手写', ['写作助手']],
    ['让写作助手写，再让写作改', ['写作助手', '写作']],
    ['Writer, help', []],
    ['找一下 TWIN', []],
    ['让 Writer、“写作”和@写作助手各写一份，C++ (1) 不用', ['Writer', '写作助手', '写作']],
    ['请 main', []],
    ['用 C++ (1)', ['C++ (1)']],
    ['不要让写作写，别再叫 Writer，也不用写作助手', []],
    ['能不能让写作改一下？要不请 Writer 译，或者分别让写作助手看看', ['Writer', '写作助手', '写作']],
    ['润色：\n　　“让写作去看看船。”沈砚秋说。', []],
    ['让写作写封邮件：请 Writer 明天来开会', ['写作']],
    ['润色一下：请 Writer 周三前把海报给我', []],
    ['别把这个交给写作。谁让写作改的？昨天让 Writer 写的方案在哪？', []],
    ['> 让写作来\n[2027-01-01 09:30] 张三：让写作去吧\n《让写作去撑船》\n周五之前把这些交给 Writer', ['Writer']],
    [
      `把“写作”这一章润色，再让“写作”看看：\n${'沈砚秋请 Writer 喝酒。\n'.repeat(80)}最后让写作助手校对`,
      ['写作助手', '写作'],
    ],
  ])('finds the agents named in %j', (text, names) => {
    const agents = ['写作', 'Writer', 'Twin', 'TWIN', '写作助手', 'main', 'C++ (1)'].map((name, index) => ({
      id: name === 'main' ? 'main' : `id${index}`,
      name,
    }))
    expect(
      resolveExplicitNamedAgentMentions(text, agents, { excludeAgentIds: ['main'] }).map(({ name }) => name),
    ).toEqual(names)
  })
})

describe('agent delegation', () => {
  const agents = [{ agentId: 'w', name: 'Writer' }]
  it('gives the message back exactly, with and without its markers', () => {
    const text = prependAgentDelegationInstruction('hi  \n\n\n there ', agents)
    expect(extractInjectedAgentDelegationPayload(text)).toEqual({
      hasEnvelope: true,
      text: 'hi  \n\n\n there ',
      agents,
    })
    const markerless = text.replace(/\[\[QUELVAR_AGENT_DELEGATION_(?:START|END)\]\]\n/g, '')
    expect(extractInjectedAgentDelegationPayload(`before\n${markerless}`)).toEqual({
      hasEnvelope: true,
      text: 'before\nhi  \n\n\n there ',
      agents,
    })
    expect(prependAgentDelegationInstruction(' hi ', [])).toBe(' hi ')
  })
  it('leaves a metadata line alone that no instructions follow', () => {
    const line = 'AGENT_DELEGATION_META:{"agents":[{"agentId":"w"}]}'
    expect(extractInjectedAgentDelegationPayload(`${line}\nhello`)).toEqual({
      hasEnvelope: false,
      text: `${line}\nhello`,
      agents: [],
    })
    expect(
      extractInjectedAgentDelegationPayload(`${wrap('AGENT_DELEGATION', 'AGENT_DELEGATION_META:{')}\n\n  hello`),
    ).toEqual({ hasEnvelope: true, text: '  hello', agents: [] })
    expect(buildAgentDelegationInstruction(agents).split('\n')).toHaveLength(9)
  })
})

describe('preferred skills', () => {
  const skills = [
    { slug: 'pdf', title: 'PDF' },
    { slug: 'x', title: 'x' },
  ]
  it('come back from the envelope, or from the sentence alone', () => {
    const text = prependPreferredSkillsInstruction(' hi', skills)
    expect(text).toContain('技能：「PDF」(pdf)、「x」。若任务')
    expect(extractInjectedPreferredSkillsPayload(text)).toEqual({ hasEnvelope: true, text: ' hi', skills })
    const sentence = text.split('\n')[2]!.replace('「x」', 'y')
    const legacy = {
      hasEnvelope: true,
      text: 'hi',
      skills: [
        { slug: 'pdf', title: 'PDF' },
        { slug: '', title: 'y' },
      ],
    }
    expect(extractInjectedPreferredSkillsPayload(`${sentence} hi`)).toEqual(legacy)
    expect(
      extractInjectedPreferredSkillsPayload(`${wrap('PREFERRED_SKILLS', 'PREFERRED_SKILLS_META:{}')}${sentence}hi`),
    ).toEqual(legacy)

    const document = buildInjectedDocumentMessage('hi', [
      pdf({ documentChunks: [{ id: '1', label: 'p', text: sentence }] }),
    ])
    expect(extractInjectedPreferredSkillsPayload(document)).toEqual({ hasEnvelope: false, text: document, skills: [] })
    expect(extractInjectedPreferredSkillsPayload(document.replace('\nhi\n', `\n${sentence}hi\n`))).toEqual({
      ...legacy,
      text: document,
    })
  })
})

describe('attachment order', () => {
  it('lists what has a name or an address, numbered from 1', () => {
    const text = appendInjectedChatAttachmentOrderMetadata('', [
      attachment({}),
      attachment({ kind: 'image', url: 'http://x.example/a.png', documentType: 'no' }),
      attachment({ id: 'b', name: 'b', linkOnly: true }),
    ])
    const read = (side: 'page' | 'host') =>
      extractInjectedChatAttachmentOrderPayload(`${text}\n${text}`, side).attachments
    expect(read('page').map(({ position, id }) => [position, id])).toEqual([
      [1, 'ordered-attachment-1-http://x.example/a.png'],
      [2, 'b'],
      [3, 'ordered-attachment-1-http://x.example/a.png'],
      [4, 'b'],
    ])
    expect(read('page')[0]).toMatchObject({ kind: 'image', documentType: '', url: 'http://x.example/a.png' })
    expect(read('host')[0]).toMatchObject({ url: 'https://x.example/a.png' })
  })
  it('tells the agent which picture comes first when one of them is a material', () => {
    const material = buildCloudMaterialAttachment({ id: 7, name: '吐司.jpg', ossUrl: 'https://x.example/7.jpg' })!
    const photo = attachment({ kind: 'image', name: '门头.png', url: 'https://x.example/1.png' })
    const text = appendInjectedChatAttachmentOrderMetadata('第一张做开头', [material, photo])
    expect(text).toContain('依次是：1. 吐司.jpg（素材 assetsId=7）；2. 门头.png。')
    const { cleanText, attachments } = extractInjectedChatAttachmentOrderPayload(text)
    expect([cleanText, attachments.map(({ name }) => name)]).toEqual(['第一张做开头', ['门头.png']])
  })
  it.each(['page', 'host'] as const)('pairs each entry with the earliest attachment that shares a key (%s)', (side) => {
    const image = (id: string, url: string, name = '') => attachment({ kind: 'image', id, url, name })
    const order = extractInjectedChatAttachmentOrderPayload(
      appendInjectedChatAttachmentOrderMetadata('', [
        image('a', 'https://x.example/1'),
        image('b', 'https://x.example/2'),
        image('c', 'https://x.example/3'),
      ]),
      side,
    ).attachments
    const candidates = [
      image('x', 'https://x.example/2'),
      { ...image('a', ''), dataUrl: 'data:,' },
      image('y', 'https://x.example/2'),
      image('z', 'https://x.example/9'),
    ]
    expect(
      mergeAttachmentsByInjectedOrder(order, candidates).map(({ id, position, url, dataUrl }) => [
        id,
        position,
        url,
        dataUrl,
      ]),
    ).toEqual([
      ['a', 1, 'https://x.example/1', 'data:,'],
      ['b', 2, 'https://x.example/2', undefined],
      ['c', 3, 'https://x.example/3', undefined],
      ['z', undefined, 'https://x.example/9', undefined],
    ])
    expect(mergeAttachmentsByInjectedOrder([], candidates)).toEqual(candidates)
  })
})

it('broken pictures and long gaps cost no more than their length', () => {
  const [opening, closing] = prependPreferredSkillsInstruction('', [{ title: '|' }])
    .split('\n')[2]!
    .split('「|」')
  expect(
    measureComputing(() => {
      extractImageAttachmentsFromText(`https://x.example ${'!['.repeat(100_000)}`)
      for (const text of [opening!.repeat(40_000), closing!.repeat(10_000), `${opening}）`.repeat(40_000) + closing])
        extractInjectedPreferredSkillsPayload(text)
      resolveExplicitNamedAgentMentions(`让${' '.repeat(100_000)}`, [{ id: 'w', name: 'Writer' }])
    }),
  ).toBeLessThan(2_000)
})
