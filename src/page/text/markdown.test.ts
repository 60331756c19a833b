import { expect, it } from 'vitest'
import { measureComputing } from '../../../test/computingTime.ts'
import { ByteBoundedLruCache } from './lru.ts'
import {
  buildMarkdownRenderCacheKey,
  createMarkdownStream,
  linkifyChatTextSegments,
  renderChatMarkdown,
} from './markdown.ts'
import { frameTables } from './tables.ts'
import { findMissingFence } from './unfinished.ts'

const FENCE = '```'

it.each([
  ['HTML stays text', '<img src=x onerror=alert(1)>', '<p>&lt;img src=x onerror=alert(1)&gt;</p>'],
  ['a line break', 'a\r\nb', '<p>a<br>\nb</p>'],
  ['a heading behind the mark of Windows', '\uFEFF# a', '<h1>a</h1>'],
  ['a script link', '[a](javascript:alert(1))', '<p>[a](javascript:alert(1))</p>'],
  [
    'a web address',
    'see https://a.example/x',
    '<p>see <a href="https://a.example/x" target="_blank" rel="noopener noreferrer">https://a.example/x</a></p>',
  ],
  ['a link that starts a program', '[a](ms-msdt:/id)', '<p><a target="_blank" rel="noopener noreferrer">a</a></p>'],
  [
    'a web address without "https://"',
    '[a](www.example.com)',
    '<p><a href="http://www.example.com" target="_blank" rel="noopener noreferrer">a</a></p>',
  ],
  [
    'a document whose name has a blank',
    '[a](https://example.com/年报 2026.pdf)',
    '<p><a href="https://example.com/%E5%B9%B4%E6%8A%A5%202026.pdf" target="_blank" rel="noopener noreferrer">a</a></p>',
  ],
  [
    'a page whose signs were kept from being marks',
    String.raw`[a](https://example.com/a\_b.html)`,
    '<p><a href="https://example.com/a_b.html" target="_blank" rel="noopener noreferrer">a</a></p>',
  ],
  [
    'a line of a file',
    '[a](notes.md:12)',
    '<p><a href="notes.md:12" target="_blank" rel="noopener noreferrer">a</a></p>',
  ],
  ['the name of a file', 'see README.md', '<p>see README.md</p>'],
  ['a picture', '![p](https://a.example/A.PNG?x=1)', '<p><img src="https://a.example/A.PNG?x=1" alt="p"></p>'],
  [
    'a picture of the gateway',
    '![](/api/chat/media/outgoing/7)',
    '<p><img src="/api/chat/media/outgoing/7" alt=""></p>',
  ],
  [
    'a page as a picture',
    '![p](https://a.example/x)',
    '<p><a href="https://a.example/x" target="_blank" rel="noopener noreferrer">p</a></p>',
  ],
  [
    'a template as a picture',
    '![p](https://a.example/.../a.png)',
    '<p><a href="https://a.example/.../a.png" target="_blank" rel="noopener noreferrer">p</a></p>',
  ],
  ['a file as a picture', '![p](片子/全景 #3.dcm)', '<p><code>片子/全景 #3.dcm</code></p>'],
  ['words without an address', '[下载报告]()', '<p><a target="_blank" rel="noopener noreferrer">下载报告</a></p>'],
  ['nothing as a picture', '![]()', '<p><code>文件</code></p>'],
  [
    'a sum of a school child, whose minus is no item of a list',
    '列竖式：\n    8 3\n  - 4 7\n  ─────\n    3 6\n还有：\n2027\n- 5\n- 6',
    '<p>列竖式：</p>\n<pre><code>  8 3\n- 4 7\n─────\n  3 6\n</code></pre>\n<p>还有：<br>\n2027</p>\n<ul>\n<li>5</li>\n<li>6</li>\n</ul>',
  ],
  [
    'a sum of a bookkeeper, with its result',
    '¥1,255.00\n- ¥16.00\n-------\n= ¥1,239.00\n\n¥100\n- ¥20\n= ¥80',
    '<pre><code>¥1,255.00\n- ¥16.00\n-------\n= ¥1,239.00\n</code></pre>\n<pre><code>¥100\n- ¥20\n= ¥80</code></pre>',
  ],
  [
    'strong words that end in a Chinese sign or blank',
    '**一、**预习，**注意：**请看**《书》**吧\n**第一条　**目的\n**　　二、复习**',
    '<p><strong>一、</strong>预习，<strong>注意：</strong>请看<strong>《书》</strong>吧<br>\n<strong>第一条　</strong>目的<br>\n<strong>　　二、复习</strong></p>',
  ],
  [
    'words that a redraft takes out',
    '收到发票后~~三十（30）~~**十（10）**个工作日内',
    '<p>收到发票后<s>三十（30）</s><strong>十（10）</strong>个工作日内</p>',
  ],
  [
    'clauses below others',
    '3.2 付款：\n\n    (a) 首期款：\n    甲方付30%；\n\n        ① VMC-850 有发票。',
    '<p>3.2 付款：</p>\n<p style="padding-left:2em">(a) 首期款：<br>\n甲方付30%；</p>\n<p style="padding-left:4em">① VMC-850 有发票。</p>',
  ],
  [
    'a letter to be copied',
    `${FENCE}\n尊敬的客户：\n${'请于收到本函后三日内付款。'.repeat(4)}\n${FENCE}`,
    `<pre style="white-space:pre-wrap"><code>尊敬的客户：\n${'请于收到本函后三日内付款。'.repeat(4)}\n</code></pre>`,
  ],
  [
    'code below words',
    '安装：\n\n    npm i # 安装',
    '<p>安装：</p>\n<pre><code>npm i # <span class="q-wide">安装</span>\n</code></pre>',
  ],
  [
    'dates of foreign guests',
    '2027. 1. 1. (금) 체크인\n\n- 1. 1. 2027 Anreise',
    '<p>2027. 1. 1. (금) 체크인</p>\n<ul>\n<li>1. 1. 2027 Anreise</li>\n</ul>',
  ],
  ['blank', ' \n ', ''],
  [
    'a note that begins like the address of a link',
    '[注意]: 该门店已停业\n[1]: 国家统计局年度公报\n[^1]: https://a.example',
    '<p>[注意]: 该门店已停业<br>\n[1]: 国家统计局年度公报<br>\n[^1]: <a href="https://a.example" target="_blank" rel="noopener noreferrer">https://a.example</a></p>',
  ],
  [
    'the address of a link',
    '见 [说明][1]\n\n[1]: https://a.example\n[2]: /c',
    '<p>见 <a href="https://a.example" target="_blank" rel="noopener noreferrer">说明</a></p>\n<p>[2]: /c</p>',
  ],
  [
    'patterns of files',
    '(**注**)\\*. 删 C:\\Program Files (x86)\\*.tmp、D:\\新建文件夹 (2)\\*.*、C:\\Temp\\[old]\\*.log、.\\*.ps1 和 C:\\Program Files (x86)\\_a\\b.exe',
    '<p>(<strong>注</strong>)*. 删 C:\\Program Files (x86)\\*.tmp、D:\\新建文件夹 (2)\\*.*、C:\\Temp\\[old]\\*.log、.\\*.ps1 和 C:\\Program Files (x86)\\_a\\b.exe</p>',
  ],
  [
    'paths',
    '在 C:\\Li Lei\\.config\\a--b..md 和 /src/__init__/我 的--x.md，**见：~/a_b_(c)...md**',
    '<p>在 C:\\Li Lei\\.config\\a--b..md 和 /src/__init__/我 的--x.md，<strong>见：~/a_b_(c)...md</strong></p>',
  ],
  [
    'a path as a link',
    '[a](C:\\me\\.a\\b.md)',
    '<p><a href="C:%5Cme%5C.a%5Cb.md" target="_blank" rel="noopener noreferrer">a</a></p>',
  ],
  [
    'names with blanks and brackets as pictures and links',
    '![主图](createContent/主图 B款.png)和![](C:\\Li Lei\\满299减30(新).png)，[周 报](/tmp/周 报.md) `![](/a b.png)`',
    '<p><img src="createContent/%E4%B8%BB%E5%9B%BE%20B%E6%AC%BE.png" alt="主图">和<img src="C:%5CLi%20Lei%5C%E6%BB%A1299%E5%87%8F30(%E6%96%B0).png" alt="">，<a href="/tmp/%E5%91%A8%20%E6%8A%A5.md" target="_blank" rel="noopener noreferrer">周 报</a> <code>![](/a b.png)</code></p>',
  ],
  ['a picture beside a document', '![](图 1.png)', '<p><img src="%E5%9B%BE%201.png" alt=""></p>'],
  [
    'what is no path',
    '/a_b_ https://a.example/b_c_ 和/或 _重点_ -- `C:\\.a`',
    '<p>/a_b_ <a href="https://a.example/b_c_" target="_blank" rel="noopener noreferrer">https://a.example/b_c_</a> 和/或 <em>重点</em> -- <code>C:\\.a</code></p>',
  ],
])('%s', (_name, source, html) => {
  expect(renderChatMarkdown(source).trim()).toBe(html)
})

it.each([
  [
    '> Can you do $7.90?\nYes, for 3,000 pcs.\n> > And delivery?\n> 18 Jan.',
    '<blockquote>Can you do $7.90?</blockquote>Yes, for 3,000 pcs.<blockquote><blockquote>And delivery?</blockquote>18 Jan.</blockquote>',
  ],
  ['To: Hassan <hassan@gulf.example>', 'To: Hassan &lt;hassan@gulf.example&gt;'],
  ['Best regards,\nChen\n-- \nNingbo Lamps', 'Best regards,<br>Chen<br>--<br>Ningbo Lamps'],
  ['报价如上。\n---\n条款\n---\n见附件', '报价如上。<hr>条款<hr>见附件'],
  ['FOB 8.30\n+ 运费 0.40\n- 折扣 0.20', 'FOB 8.30+ 运费 0.40- 折扣 0.20'],
])('the mail %j keeps what its writers put there', (mail, shown) => {
  expect(renderChatMarkdown(mail).replace(/<\/?(?:p|a|div|span)\b[^>]*>|\n/g, '')).toBe(shown)
})

it.each([
  '注：*p<0.05，**p<0.01，***p<0.001',
  '与对照组相比，*表示P<0.05，**表示P<0.01。',
  '* p<0.05; ** p<0.01; *** p<0.001',
  '* 朝南指主卧及客厅；** 西晒，已装外遮阳',
  '风险股：***ST海投**、***ST中利**',
  '系数为0.35***和0.21**与0.30***',
  '报警人王**称，其邻居李**多次敲门',
  '王**与李**因停车发生争吵',
  '滞留最久的是张**（12天），其次是李**（9天）。黄**的件被周**拿走了',
  '自我效能β=0.34**与时间管理β=0.21**均显著',
  '效应.34**(p=.004)和.21**(p=.008)',
  '原告**公司与被告李**、**公司，住**市**区**路**号，经理王**与同学李**到庭',
  '原告：张**，住上海市**区**路。\n被告：**公司，法定代表人：王**。',
  '收件人：*女士 138****1234，*先生和*小姐，寄件人：李*',
  '必填项：姓名*、手机号*和邮箱*。',
  '中奖者：l***@qq.com，z***@163.com',
  'f(*args, **kwargs) 中，*args 是元组，**kwargs 是字典。',
  'int **p 是指针，**p 是值',
  'Preis: 45 €* pro Person (*ohne Kurtaxe). Kinder: 20 €*.',
  '第3行：*2下针，2上针*，重复到底；*K2, P2*; rep from *',
  '周一~~周五 9:00~~18:00，周六~~周日，1月~~3月、4月~~6月',
  '>>> 点这里 <<<',
  'map<std::string, std::vector<std::string>>、<soap:Body>、com.a.*和com.b.*',
  '订单（尾号**56）已发，（尾号**78）未发',
  String.raw`太好了\(^o^)/`,
  '- - 5 6 | 1 - - - |',
  '体積＝たて*よこ*高さ',
])('keeps the stars of %j, which are its own', (legend) => {
  const template = document.createElement('template')
  template.innerHTML = renderChatMarkdown(`| a |\n|---|\n| 2.1** |\n\n${legend}`)
  expect(template.content.lastElementChild!.textContent.trim()).toBe(legend)
  expect(renderChatMarkdown('甲：**p<0.05**，乙：**p<0.01**').match(/<strong>p/g)).toHaveLength(2)
})

it.each([
  ['strong', '定义域为**', '[0, 1)∪(1, 3]', '**'],
  ['em', '注意：*', '第3针疫苗要在6个月后接种', '*。'],
  ['em', '问题：*', '关键词', '*重复出现'],
  ['strong', '按 **', '¥60/张', '** 计算'],
  ['strong', '单价¥60/张，定金**', '¥1,000', '**'],
  ['em', '*', 'Take 1 tablet', '*, repeat in 4 hours'],
  ['em', '_', 'Homo erectus', '_ _Homo sapiens_'],
  ['strong', '__', '重点', '__ __难点__'],
  ['s', '由~~', '甲方、乙方', '~~双方承担'],
  ['s', '地址~~', '3号楼 201', '~~5号楼'],
  ['blockquote', '> ', '在○里填上 > 或 <', ''],
  ['li', '* ', '代表作：《背影》', ''],
  ['li', '- ', '2026-01-02 | 15.5', ''],
])('draws as <%s> what stands behind %j: %j', (mark, before, words, after) => {
  const page = document.createElement('div')
  page.innerHTML = renderChatMarkdown(before + words + after)
  expect(page.querySelector(mark)?.textContent.trim()).toBe(words)
})

it.each([
  '　　他走了。\n* * *\n　　她没有走。\n***\n　　后来呢？',
  '　　他问：\n- 你听。\n　　没有人说话。\n- 听什么？',
  '7.\n　　天亮了。\n8.\n　　天黑了。',
  '夜色落下来\n  落在瓦上\n    落在窗上\n没有声音',
  '  落在瓦上\n夜色',
  '    ——落在瓦上\n        落在窗上',
  '好的^_^ 明天见^_^ (*^_^*) >_< >_<',
  String.raw`随便 ¯\_(ツ)_/¯ 吧`,
  '“去你**的！”他骂道，“滚你**的！”',
  '“回来~~”她喊道。“等等我~~”',
  '哎~~嗨~~哟，咿~~呀~~嘿',
])('a story and its poem keep the shape %j', (story) => {
  const page = document.createElement('div')
  page.innerHTML = renderChatMarkdown(story).replaceAll('<br>\n', '\n')
  expect(page.textContent.replace(/\n+/g, '\n').replace(/\n$/, '')).toBe(story)
  expect(page.querySelector('hr, li, em, pre')).toBeNull()
})

it.each([
  [
    '1. 销售商品：\n   借：应收账款\n       贷：主营业务收入\n           应交税费',
    '销售商品：|借：应收账款|    贷：主营业务收入|        应交税费',
  ],
  ['- 借：应收账款\n    贷：主营业务收入', '借：应收账款|  贷：主营业务收入'],
  ['10. 甲\n    - 收款：\n借：银行存款\n    贷：应收账款', '收款：|借：银行存款|    贷：应收账款'],
  ['1. 收款：\n\n\t\t借：银行存款\n\t\t\t贷：应收账款', '借：银行存款|    贷：应收账款'],
  ['收款：\n\n    (1) 现销：\n    借：银行存款\n        贷：收入', '(1) 现销：|借：银行存款|    贷：收入'],
  ['1. 甲\n   > 借：银行存款\n   >     贷：应收账款', '借：银行存款|    贷：应收账款'],
  ['- 地址：\n    上海市\n    静安区', '地址：|上海市|静安区'],
  ['10. 甲\n    乙\n    - 丙\n        丁', '丙|丁'],
])('an entry of accounts in %j keeps its indents, and what only goes on below a mark has none', (source, shown) => {
  const page = document.createElement('div')
  page.innerHTML = renderChatMarkdown(source)
  for (const mark of page.querySelectorAll('.item-mark')) mark.remove()
  const words = [...page.querySelectorAll('p, li, [role="listitem"]')].at(-1)!
  expect(words.textContent.trim().replaceAll('\n', '|')).toBe(shown)
})

it('the points of point 10 are as much its own as those of point 9', () => {
  const page = document.createElement('div')
  page.innerHTML = renderChatMarkdown(
    '9. 布洛芬\n   1. 成人\n10. 阿莫西林\n   1. 成人\n   ```\n   0.5g\n     tid\n   ```\n100. 维C\n   - 儿童',
  )
  const items = [...page.querySelectorAll(':scope > [role="list"] > [role="listitem"]')]
  expect(items.map((item) => item.textContent.replace(/\n+/g, '|').trim())).toEqual([
    '9. 布洛芬|1. 成人|',
    '10. 阿莫西林|1. 成人|0.5g|  tid|',
    '100. 维C|儿童|',
  ])
})

it.each([
  '1. April 2025: erste Rate\n1. Mai 2025: zweite Rate',
  '2026. 11월 납품\n2026. 12월 결제',
  '[東京](とうきょう)へ、別紙[3](附録)',
  'Wir kommen:\n- - - - ✂ - - - -\nKind: ____',
  'Wir kommen:\n~~~~~✂~~~~~\nKind: ____',
  '国家统计局[1](修订前1.5%)，降幅约12%[2](第3.2节)，老周[停顿](约3.5秒)说，[女工](1965.8—2026.1)[注4](p.112)[6](2026/1/17)[录音](03:12)',
  '[副歌](×2)\n[Chorus](x2)',
  '[Ca²⁺](mmol/L)，[NH₃](μg/L) = 35，[运费](元/吨)',
  '欢迎，__USER_NAME__！还剩__COUNT__天',
  String.raw`msgstr "\"是\"和\'否\'"`,
  '* Gilt nicht für Altverträge.\n** Nur mit Zustimmung.',
  '* 表示 p<0.1，** 表示 p<0.05',
  '* 为必填项\n姓名*：',
  "字符，_代表一个：LIKE '_明%'，LIKE '张_'",
  '查找 *（写成 ~* ），=COUNTIF(A:A,"*北京*")，["**/dist/**", "**/*.ts"]',
  '"张*"姓张，"*路*"含"路"，星号本身是 ~*，find . -name \'*test*\'',
  '>_< 对不起，[[页面]]',
  'It`s late, but don`t worry',
  '上午\n~~~~~~~~\n下午 h_ll_, _pple, b_n_n_',
  'fr_ _nd（朋友）　h_ _r（头发）',
  'c __ __（猫）　d__ __（狗）　p__ __（猪）',
])('a translation keeps each sign of %j', (translation) => {
  const page = document.createElement('div')
  page.innerHTML = renderChatMarkdown(translation)
  expect(page.textContent.trim().replace(/\n+/g, '\n')).toBe(translation)
})

it.each(['____*2=6，3*____=9，则□*2=3*□', 'She __1__ (go) to school, and I __2__ .', '__①__、__②__和__③__，__（4）__'])(
  'a worksheet keeps the gaps and factors of %j',
  (worksheet) => {
    const page = document.createElement('div')
    page.innerHTML = renderChatMarkdown(worksheet)
    expect(page.textContent.trim()).toBe(worksheet)
  },
)

it.each([
  ['原价~~299~~199元', '<p>原价<s>299</s>199元</p>'],
  [
    '落实~~,~~**，**切实加强~~领到~~**领导**~~(~~**（**见表）',
    '<p>落实<s>,</s><strong>，</strong>切实加强<s>领到</s><strong>领导</strong><s>(</s><strong>（</strong>见表）</p>',
  ],
  [
    '心情~~兴奋~~ → 激动；岳阳楼~~座落~~ → 坐落在湖畔。“你背错了~~吧~~？”脸~~一下子~~红了，我们~~十分~~ **非常**重视。',
    '<p>心情<s>兴奋</s> → 激动；岳阳楼<s>座落</s> → 坐落在湖畔。“你背错了<s>吧</s>？”脸<s>一下子</s>红了，我们<s>十分</s> <strong>非常</strong>重视。</p>',
  ],
  ['~~材料准备好~~（已完成）', '<p><s>材料准备好</s>（已完成）</p>'],
  ['**推荐：*Cell***[1]', '<p><strong>推荐：<em>Cell</em></strong>[1]</p>'],
  ['***非常重要：***请看', '<p><em><strong>非常重要：</strong></em>请看</p>'],
  ['日期：2026-12-31\n---\n内容', '<p>日期：2026-12-31</p>\n<hr>\n<p>内容</p>'],
  ['安装\n----\n1\\. 甲', '<h2>安装</h2>\n<p>1. 甲</p>'],
  ['说明：\n\n    - 甲\n    - 乙', '<p>说明：</p>\n<ul>\n<li>甲</li>\n<li>乙</li>\n</ul>'],
  ['说明：\n    - 甲', '<p>说明：</p>\n<ul>\n<li>甲</li>\n</ul>'],
  [
    '价格为*含税价*，*中火*炒，点击*“确定”*。*단어*는 長*宽*高',
    '<p>价格为<em>含税价</em>，<em>中火</em>炒，点击<em>“确定”</em>。<em>단어</em>는 長*宽*高</p>',
  ],
  [
    '*n* = 12, *t*(34) = 2.1, *F*(2, 57) = 4, η²*p* = .1; *s* = ½*at*²',
    '<p><em>n</em> = 12, <em>t</em>(34) = 2.1, <em>F</em>(2, 57) = 4, η²<em>p</em> = .1; <em>s</em> = ½<em>at</em>²</p>',
  ],
  [
    'Ties. *Urban Ties*, *41*(3), 512. *Urban Inquiry, 28*(2). _35_(4). 2*3*(4+1)',
    '<p>Ties. <em>Urban Ties</em>, <em>41</em>(3), 512. <em>Urban Inquiry, 28</em>(2). <em>35</em>(4). 2*3*(4+1)</p>',
  ],
  [
    '“*Emma*”是小说，他问：“*真的吗？*”用 f(**kwargs)。**注意**：搜索“*Emma*”',
    '<p>“<em>Emma</em>”是小说，他问：“<em>真的吗？</em>”用 f(**kwargs)。<strong>注意</strong>：搜索“*Emma*”</p>',
  ],
  [
    '她*非常*生气，彼は*とても*怒った，单价*数量*折扣',
    '<p>她<em>非常</em>生气，彼は<em>とても</em>怒った，单价*数量*折扣</p>',
  ],
  ['动词加 *-s* 或 *-es*', '<p>动词加 <em>-s</em> 或 <em>-es</em></p>'],
  ['删除 *-old* 和 *-bak* 文件', '<p>删除 *-old* 和 *-bak* 文件</p>'],
  [
    '请打开**https://a.example/b**付款',
    '<p>请打开<strong><a href="https://a.example/b" target="_blank" rel="noopener noreferrer">https://a.example/b</a></strong>付款</p>',
  ],
  ['合计(含税)**1,280元**', '<p>合计(含税)<strong>1,280元</strong></p>'],
  [
    '按 **Ctrl+`** 或 `⌃+`` 打开（`），运行 `cd C:\\a_b`，Ctrl+`C` 停止',
    '<p>按 <strong>Ctrl+`</strong> 或 <code>⌃+`</code> 打开（`），运行 <code>cd C:\\a_b</code>，Ctrl+<code>C</code> 停止</p>',
  ],
  ['\\[\\[页面\\]\\]', '<p>[[页面]]</p>'],
  ['**罗***和**李****已签', '<p><strong>罗*</strong>和<strong>李**</strong>已签</p>'],
  [
    '同意：**欧阳***、**王小****，住**村与***村之间',
    '<p>同意：<strong>欧阳*</strong>、<strong>王小**</strong>，住**村与***村之间</p>',
  ],
  [
    '**尾号****5678**已冻结，请**欧阳***先生**看**合同**和***附件***',
    '<p><strong>尾号****5678</strong>已冻结，请<strong>欧阳***先生</strong>看<strong>合同</strong>和<em><strong>附件</strong></em></p>',
  ],
  ['**Lily_陈**和**Amy 陈**到了', '<p><strong>Lily_陈</strong>和<strong>Amy 陈</strong>到了</p>'],
  ['按**Ctrl+Shift+***选中', '<p>按<strong>Ctrl+Shift+*</strong>选中</p>'],
  ['_use `a_b`._', '<p><em>use <code>a_b</code>.</em></p>'],
  ['100\\% R\\&D &lt;div&gt;甲&lt;/div&gt;', '<p>100% R&amp;D &lt;div&gt;甲&lt;/div&gt;</p>'],
  [
    '[![封面](https://a.example/x)](https://b.example)',
    '<p><a href="https://b.example" target="_blank" rel="noopener noreferrer">封面</a></p>',
  ],
  ['r=0.45**（p<0.01），**结论**：显著', '<p>r=0.45**（p&lt;0.01），<strong>结论</strong>：显著</p>'],
  ['* 甲5*\n* 乙', '<ul>\n<li>甲5*</li>\n<li>乙</li>\n</ul>'],
  [
    '毛重**19.6**kg，MOQ**1,000**pcs，**F**ree **O**n Board，~~USD 3.20~~USD 3.12，USD~~3.20~~3.12',
    '<p>毛重<strong>19.6</strong>kg，MOQ<strong>1,000</strong>pcs，<strong>F</strong>ree <strong>O</strong>n Board，<s>USD 3.20</s>USD 3.12，USD<s>3.20</s>3.12</p>',
  ],
  [
    'in**spect**ion：查看，many factor**s**，du f**ä**hrst，x**n**2，a**b**c',
    '<p>in<strong>spect</strong>ion：查看，many factor<strong>s</strong>，du f<strong>ä</strong>hrst，x**n**2，a**b**c</p>',
  ],
  [
    'c**a**t　l**i**k**e**　h**o**m**e**w**or**k，/k**æ**t/，n**ǐ**　h**ǎ**o',
    '<p>c<strong>a</strong>t　l<strong>i</strong>k<strong>e</strong>　h<strong>o</strong>m<strong>e</strong>w<strong>or</strong>k，/k<strong>æ</strong>t/，n<strong>ǐ</strong>　h<strong>ǎ</strong>o</p>',
  ],
  [
    'stud~~y~~ + ies → studies，kni~~fe~~ → knives，mak~~e~~，加 ing。ok~~yes~~ haha~~a~~ 见 /tmp~~a~~/b',
    '<p>stud<s>y</s> + ies → studies，kni<s>fe</s> → knives，mak<s>e</s>，加 ing。ok~~yes~~ haha~~a~~ 见 /tmp~~a~~/b</p>',
  ],
  [
    '密封环（10~~a~~**b**），其设于基板（10）的~~上~~**下**表面；深度为~~0.50~~**0.60** mm，步骤S~~1~~**2**。',
    '<p>密封环（10<s>a</s><strong>b</strong>），其设于基板（10）的<s>上</s><strong>下</strong>表面；深度为<s>0.50</s><strong>0.60</strong> mm，步骤S<s>1</s><strong>2</strong>。</p>',
  ],
  [
    '步骤S**2**中，将**密封环**加热至**120**℃',
    '<p>步骤S<strong>2</strong>中，将<strong>密封环</strong>加热至<strong>120</strong>℃</p>',
  ],
  ['违禁词~~最好~~**优质**，~~亲~~', '<p>违禁词<s>最好</s><strong>优质</strong>，<s>亲</s></p>'],
  [
    'Ich habe ein~~e~~**en** Bruder und wohne in ein~~en~~**er** Wohnung. ok~~bye~~',
    '<p>Ich habe ein<s>e</s><strong>en</strong> Bruder und wohne in ein<s>en</s><strong>er</strong> Wohnung. ok~~bye~~</p>',
  ],
  [
    '**USD ($)** / **HKD (HK$)**，*$3.20*',
    '<p><strong>USD ($)</strong> / <strong>HKD (HK$)</strong>，<em>$3.20</em></p>',
  ],
  ['- >5,000 pcs: 5%', '<ul>\n<li>&gt;5,000 pcs: 5%</li>\n</ul>'],
  ['> 3月份要点：价格', '<blockquote>\n<p>3月份要点：价格</p>\n</blockquote>'],
  ['> 5,000 pcs?\n> Or less?', '<blockquote>\n<p>5,000 pcs?<br>\nOr less?</p>\n</blockquote>'],
  ['Subtotal: $35.90\n-------\nJin | Export', '<p>Subtotal: $35.90</p>\n<hr>\n<p>Jin | Export</p>'],
  ['- FOB 8.30\n=====\n合计', '<ul>\n<li>FOB 8.30</li>\n</ul>\n<p>=====<br>\n合计</p>'],
  ...[
    'a) 甲|b) 丙',
    '1、甲|2、丙',
    '（一）甲|（二）丙',
    '第一步：甲|第二步：丙',
    '✅ 甲|⏳ 丙',
    '甲：|丙：',
    '09:00|09:30',
  ].map((titles) => {
    const [first, second] = titles.split('|')
    return [`${first}\n- 乙\n${second}`, `<p>${first}</p>\n<ul>\n<li>乙</li>\n</ul>\n<p>${second}</p>`]
  }),
  ['- 甲\n（1）乙\n（2）丙', '<ul>\n<li>甲<br>\n（1）乙<br>\n（2）丙</li>\n</ul>'],
  ['&emsp;其中 &lt;5', '<p>\u2003其中 &lt;5</p>'],
])('what is marked in %j is drawn', (source, html) => {
  expect(renderChatMarkdown(source).trim()).toBe(html)
})

it.each([
  ['📌 今天\n1. 开会\n⏰ 9:00\n2. 聚餐\n⏰ 18:00', ['1. 开会\n⏰ 9:00', '2. 聚餐\n⏰ 18:00']],
  ['一、选择题\n1. 甲\n二、填空题\n2. 乙', ['1. 甲', '2. 乙']],
  ['**一、选择题**\n1. 甲\n**二、填空题**\n2. 乙', ['1. 甲', '2. 乙']],
  ['语文，周一交\n1. 甲\n数学，周二交\n1. 乙', ['1. 甲', '1. 乙']],
  ['1. 甲\n（1）丙\n\n下午\n\n2. 乙\n（1）丁', ['1. 甲\n（1）丙', '2. 乙\n（1）丁']],
])('in %j each point has what stands below it', (source, points) => {
  const page = document.createElement('div')
  page.innerHTML = renderChatMarkdown(source)
  expect([...page.querySelectorAll('[role="listitem"]')].map(({ textContent }) => textContent)).toEqual(points)
})

it('knows titles, and the names that science writes in italics, from the factors of a formula', () => {
  const read = (text: string) =>
    renderChatMarkdown(text).replace(/<(\/?)em>|<[^>]*>|\n/g, (tag) => (tag.includes('em') ? '_' : ''))
  for (const text of [
    '对读 _The Remains of the Day_（石黑一雄）和_A Room of One’s Own_《一间自己的房间》',
    '_L’Étranger_（局外人）、_Eat, Pray, Love_(2006)，_How are you?_（你好吗）',
    '在_Arabidopsis thaliana_中',
    '推荐阅读_The Great Gatsby_',
    '取_E. coli_菌液',
    '其_P_值和_t_检验',
    '，_SEPT2_基因',
    '（_p53_），见_表1_。',
    '由_F_=_ma_得_a_=_F_/_m_，_v_²-_v_₀²=2ax',
    '；_说_（yuè）通“悦”',
    '空间群 _P_2₁/_c_，_k_cat/_K_m 和 _T_g，Δ_G_ = Δ_H_ − _T_Δ_S_',
  ])
    expect(read(text.replaceAll('_', '*'))).toBe(text)
  for (const text of [
    '单价*n*数量',
    '单价*unit price - discount*税率',
    '在查找框输入“*New York*”',
    '租金*0.05%*天数',
    '=Price*Quantity*Discount',
    '面积*GDP*系数',
    '1.4*Width*2',
    '总价=单价*Discount*数量',
    'y = a *x*x + b *x，底边 2 *a*b',
  ])
    expect(read(text)).toBe(text)
})

it.each([
  '- <10 μg/mL：无效\n- >20 μg/mL：中毒\n- >正常上限3倍停药',
  '体温：\n>38.5℃ 给布洛芬\n> 40℃ 报告医生\n1. >=5 mg/L\n\n> 3倍正常值',
  '- > 180/110 mmHg：转诊\n- > 1/2 片\n- > 5 天不退热，就诊。\n- > -18℃',
  '> 90 分 优秀\n> 80 分 良好',
  '>=140/90 mmHg 算高血压。\n\n< 90 次/分\n> 100 次/分\n\n> 3 个月\n\n> 1.5×10^9/L：停药\n\n> 180 mmHg 需转诊。\n\n> 60 岁 — 半价',
  '> 3×10 mL = 超量\n> 140/90 = 高血压\n> 1.5×10^9 = 偏高\n> 5 □ 是 □ 否',
])('a doctor still reads what is compared in %j', (levels) => {
  const page = document.createElement('div')
  page.innerHTML = renderChatMarkdown(levels)
  expect(page.textContent.match(/[<>].*/g)).toEqual(levels.match(/[<>].*/g))
})

it.each([
  '> 1. 甲',
  '> 2026年12月30日，李娜写道：',
  '> 3 月份的数据',
  '> 10:15 李雷：在吗\n> 10:16 韩梅梅：在',
  '> 300 pcs\n> Thanks',
  '> 20 箱苹果\n> 10 箱梨',
  '> 45 名学生（男 20 人，女 25 人）参加了实验。',
  '- 原文：\n  > 312 participants completed the survey.',
  '> 300 pcs is fine for us.',
  '> 30 天内付款。',
  '> 205 教室：周三下午',
  '> 1839–1842：鸦片战争',
  '> 25 × 4 = ____',
  '> 0.6 ○ 3/5',
  '> 7.05 ____ 7.5\n> 83 - 47 = 36',
  '- > 3.5×2=',
])('%j quotes what begins with a number', (quotation) => {
  expect(renderChatMarkdown(quotation)).toContain('<blockquote>')
  expect(renderChatMarkdown(quotation)).not.toContain('&gt;')
})

it('lays out Arabic from the right, and no Chinese sentence or list with an Arabic name in it', () => {
  const letter = 'حجزكم رقم PRG-21 من 03/01/2027 إلى 06/01/2027 على الرحلة SV884.'
  expect(renderChatMarkdown(`${letter}\n\n客人 محمد عبد الله الحربي 到了`)).toBe(
    `<p dir="rtl">${letter}</p>\n<p>客人 محمد عبد الله الحربي 到了</p>\n`,
  )
  expect(renderChatMarkdown(`1. ${letter}`)).toMatch(/^<div role="list" [^>]*dir="rtl">/)
  expect(renderChatMarkdown("- محمد – SV884\n- Siobhán O'Brien – EK362")).toMatch(/^<ul>/)
  const rows = (head: string) => renderChatMarkdown(`| ${head} | 1 |\n|---|---|\n| محمد عبد الله الحربي | SV884 |`)
  expect(frameTables(rows('الضيف'), 'frame')).toMatch(/^<div class="frame"><table dir="rtl">/)
  expect(rows('姓名')).toMatch(/^<table>/)
})

it('keeps prices and phone numbers in their order among Arabic words, and Arabic in its own on a label', () => {
  const draw = (source: string) =>
    renderChatMarkdown(source).replaceAll('<bdi dir="ltr">', '[').replaceAll('</bdi>', ']')
  expect(draw('السعر 12 500 MAD للطن، الهاتف +212 5 22 48 12 34.\n\n- الشحن 3 200,00 €\n- EUR/t 1 250')).toBe(
    '<p dir="rtl">السعر [12 500 MAD] للطن، الهاتف [+212 5 22 48 12 34].</p>\n<ul dir="rtl">\n<li>الشحن [3 200,00 €]</li>\n<li>[EUR/t 1 250]</li>\n</ul>\n',
  )
  const label = draw('| Deutsch | العربية |\n|---|---|\n| 3 g Tee in 150 ml Wasser, 80 °C | 150 مل ماء (80 °C) |')
  expect(label).toContain('<td>3 g Tee in 150 ml Wasser, 80 °C</td>\n<td dir="rtl">150 مل ماء ([80 °C])</td>')
})

it('draws tables whose cells span rows and lines, and such without a head', () => {
  expect(renderChatMarkdown('| a | b |\n|---|---|\n| 1 | 2 |\n| ^^ | 3 |')).toContain('rowspan="2"')
  expect(renderChatMarkdown('|---|---|\n| 1 | 2 |')).not.toContain('<th')
  expect(renderChatMarkdown('| a |\n|---|\n| 1 |\n\n| b |\n|---|\n| 2 |').match(/<table>/g)).toHaveLength(2)
  expect(renderChatMarkdown('| a |\n|---|\n| one \\\n| two |')).toContain('one<br>\ntwo')
})

it('keeps each amount in its column, also beside cells without a blank in them', () => {
  const source =
    '|科目||借方|贷方|\n|---|---|--:|--:|\n| 　办公费||350.00||\n|^^||0||\n||银行||(350.00)|\n|||||\n|`a || b`||5||'
  const template = document.createElement('template')
  template.innerHTML = createMarkdownStream()(source).join('')
  const rows = [...template.content.querySelectorAll('tr')].map((row) =>
    [...row.cells].map(({ textContent, colSpan }) => textContent + (colSpan > 1 ? '+' : '')).join('|'),
  )
  expect(rows).toEqual(['科目||借方|贷方', '　办公费||350.00|', '|0|', '|银行||(350.00)', '|||', 'a || b||5|'])
})

it('draws tables that are indented, and rows that stand further right than others', () => {
  const table = renderChatMarkdown('报价\n  | 项目 | 单价 |\n  |---|---|\n  | 茶叶 | 80 |\n    | 茶杯 | 35 |')
  expect(table.replace(/\n/g, '')).toMatch(
    /<tr><th>项目<\/th><th>单价<\/th><\/tr>.*<td>80<\/td><\/tr><tr><td>茶杯<\/td><td>35<\/td><\/tr>/,
  )
})

it('draws a log of thousands of lines with "|" in them, and a table in a quotation below it', () => {
  const html = renderChatMarkdown(`${'12:00 | INFO | 已同步\n'.repeat(8000)}> | a | b |\n> |---|---|\n> | 1 | 2 |`)
  expect([html.match(/INFO/g)?.length, html.match(/<td>/g)?.length]).toEqual([8000, 2])
})

it('reads long nonsense in no time', () => {
  expect(
    measureComputing(() => {
      for (const piece of ['$$a\n', '\\[a\n', '\\(a', '$a', '``a` ', '*a', '3. a\n'])
        renderChatMarkdown(piece.repeat(10_000))
      renderChatMarkdown(`>${' '.repeat(100_000)}a`)
    }),
  ).toBeLessThan(8_000)
})

it('keeps "|" in the code of a table', () => {
  expect(renderChatMarkdown('| `a \\| b` |\n|---|\n| `c \\| d` \\| e |')).toMatch(
    /<code>a \| b<\/code>.*<code>c \| d<\/code> \| e/s,
  )
})

it('closes the code that is open, and takes no fence inside it for another', () => {
  expect(
    [
      `${FENCE}js\na`,
      `${FENCE}\n~~~\na`,
      `${FENCE}\na\n${FENCE}\n${FENCE}\nb\n${FENCE}`,
      `\`${FENCE}md\n${FENCE}js\na\n${FENCE}`,
      `- ${FENCE}js`,
    ].map(findMissingFence),
  ).toEqual([`\n${FENCE}`, `\n${FENCE}`, '', `\n\`${FENCE}`, `\n  ${FENCE}`])
})

it.each([
  ['好**', '好'],
  ['好**重', '好**重**'],
  ['好**重点*', '好**重点**'],
  ['好**重点**', '好**重点**'],
  ['42*31*28 cm, 3 * 4, **18.5', '42*31*28 cm, 3 * 4, **18.5**'],
  ['价~~299~', '价~~299~~'],
  ['见__init__', '见__init__'],
  ['见*p<0.05，**p<0.01', '见*p<0.05，**p<0.01'],
  ['$$\na \\\\ b', '\\$\\$\na \\\\ b'],
  ['看`a', '看`a`'],
  ['按Ctrl+`打开', '按Ctrl+`打开'],
  ['看`*a`', '看`*a`'],
  ['见[报告](https://a.ex', '见报告'],
  ['图![一](https', '图'],
  ['说明：\n-', '说明：'],
  ['2 * 3', '2 * 3'],
  ['a**2', 'a**2'],
  ['表\n| a | b', '表'],
  ['| a | b |\n|--', ''],
  ['| a | b |\n|---|---|\n| 1', '| a | b |\n|---|---|\n| 1'],
  ['```\na\n``', '```\na\n```'],
])('while it is written, %j is drawn as %j', (written, drawn) => {
  expect(renderChatMarkdown(written, { streaming: true })).toBe(renderChatMarkdown(drawn))
})

it('shows the pictures of lines that hold only their address', () => {
  const draw = (source: string) => renderChatMarkdown(source, { inlineStandaloneImages: true })
  for (const line of [
    'https://a.example/a.jpg',
    '- https://a.example/a.jpg',
    '> 1. <https://a.example/a.jpg>',
    'https://a.example/a.jpg。',
  ])
    expect(draw(line)).toContain('<img')
  for (const line of [
    `${FENCE}\nhttps://a.example/a.jpg\n${FENCE}`,
    'http://localhost/a.jpg',
    'https://a.example/a.pdf',
    'see https://a.example/a.jpg',
  ]) {
    expect(draw(line)).not.toContain('<img')
  }
})

it('keys what it remembers by content, identity and pictures', () => {
  expect(buildMarkdownRenderCacheKey('abc', {})).toBe(':3:7aigaz:plain')
  expect(buildMarkdownRenderCacheKey('abc', { cacheIdentity: 'm', inlineStandaloneImages: true })).toBe(
    'm:3:7aigaz:images',
  )
})

const REPLY = `# 标题

第一段 **重点**，见 [说明][1]。
第二行
===

- 一
- 二

  还是二
* 三
**不是列表**

| a | b |
|---|---|
| 1 | 2 |

| 3 | 4 |

1. x
   ${FENCE}js
   let a

   ${FENCE}
2. y

${FENCE}sql
select 1

- not a list
${FENCE}
> 引用
继续

    code

https://a.example/a.png

1、准备
- 甲
2、提交
- 乙

**第一步**
1. 甲
**第二步**
1. 乙

[1]: https://a.example/first
结尾 [说明][1]
`

it.each([1, 30])('draws a reply that grows by %i signs block by block as it would draw the whole', (signs) => {
  const update = createMarkdownStream({ inlineStandaloneImages: true })
  let before: string[] = []
  for (let end = 1; end <= REPLY.length; end += signs) {
    const written = REPLY.slice(0, end)
    const blocks = update(written)
    // What a definition further down changes is put right at the end.
    if (!written.includes('[1]:'))
      expect(blocks.join('')).toBe(renderChatMarkdown(written, { streaming: true, inlineStandaloneImages: true }))
    if (before.length > 3) expect(blocks.slice(0, before.length - 3)).toEqual(before.slice(0, -3))
    before = blocks
  }
  expect(update(REPLY, { streaming: false }).join('')).toBe(renderChatMarkdown(REPLY, { inlineStandaloneImages: true }))
  expect(update('anew').join('')).toBe('<p>anew</p>\n')
})

it('cuts plain text at its web addresses', () => {
  expect(linkifyChatTextSegments('看 www.example.com 吧')).toEqual([
    { type: 'text', text: '看 ' },
    { type: 'link', text: 'www.example.com', href: 'http://www.example.com' },
    { type: 'text', text: ' 吧' },
  ])
  expect(linkifyChatTextSegments(undefined)).toEqual([{ type: 'text', text: '' }])
})

it('forgets what was used longest ago, by number and by size', () => {
  const cache = new ByteBoundedLruCache<string>({ maxEntries: 2, maxBytes: 100 })
  for (const key of ['a', 'b']) cache.set(key, key)
  cache.get('a')
  cache.set('c', 'c')
  expect([cache.has('a'), cache.has('b'), cache.size, cache.bytes]).toEqual([true, false, 2, 8])
  cache.set('d', 'x'.repeat(48))
  expect([cache.size, cache.bytes]).toEqual([1, 98])
  // Too large: and the older value under that key is gone, since it is no longer true.
  expect([cache.set('d', 'x'.repeat(60)), cache.has('d'), cache.bytes, cache.set('', 'x')]).toEqual([
    false,
    false,
    0,
    false,
  ])
})

it('follows the address of an article to its end, also through the page in angle brackets', () => {
  const address = 'https://doi.org/10.1002/(SICI)1097-0258(19980815/30)17:15/16<1661::AID-SIM968>3.0.CO;2-2'
  expect(linkifyChatTextSegments(`见${address}；又见<b>`)).toEqual([
    { type: 'text', text: '见' },
    { type: 'link', text: address, href: address },
    { type: 'text', text: '；又见<b>' },
  ])
  const href = address.replace('<', '%3C').replace('>', '%3E')
  for (const text of [`见 ${address}。`, `(${address})`]) expect(renderChatMarkdown(text)).toContain(`href="${href}"`)
  expect(renderChatMarkdown('https://example.com/a<1>3.0.CO;2')).toContain('href="https://example.com/a"')
})

it('parts an address from the Chinese sentence around it', () => {
  expect(linkifyChatTextSegments('论文在http://server/1，https://example.com/2;https://example.com/3')).toEqual([
    { type: 'text', text: '论文在' },
    { type: 'link', text: 'http://server/1', href: 'http://server/1' },
    { type: 'text', text: '，' },
    { type: 'link', text: 'https://example.com/2', href: 'https://example.com/2' },
    { type: 'text', text: ';' },
    { type: 'link', text: 'https://example.com/3', href: 'https://example.com/3' },
  ])
  expect(linkifyChatTextSegments('见 https://example.com/a?b=1，以及')).toEqual([
    { type: 'text', text: '见 ' },
    { type: 'link', text: 'https://example.com/a?b=1', href: 'https://example.com/a?b=1' },
    { type: 'text', text: '，以及' },
  ])
  expect(renderChatMarkdown('https://example.com/2;https://example.com/3').match(/<a /g)).toHaveLength(2)
  const readLinks = (text: string) =>
    linkifyChatTextSegments(text).flatMap((piece) => (piece.type === 'link' ? piece.href : []))
  expect(readLinks('官网是www.example.com，发到hr@example.com就行；见example.com。视频在b23.tv/abc')).toEqual([
    'http://www.example.com',
    'mailto:hr@example.com',
    'http://example.com',
    'http://b23.tv/abc',
  ])
  expect(readLinks('挂号https://example.com/a?b=1,谢谢')).toEqual(['https://example.com/a?b=1'])
  const route = 'https://example.com/go?from=102.7,25.0,翠湖宾馆&to=102.8,25.1,昆明站&mode=car'
  expect(readLinks(`导航${route},见https://example.com/a?b=1&c=2`)).toEqual([route, 'https://example.com/a?b=1&c=2'])
  for (const end of ['👈', '→下载', '……', '~', '〕', '","id":1', '**付款', '~~已失效', ': 说明'])
    expect(readLinks(`👉https://example.com/~li/b${end}`)).toEqual(['https://example.com/~li/b'])
  expect(readLinks('看 https://example.com/s/AbC123这期，https://example.com/s/4908885评分9.0')).toEqual([
    'https://example.com/s/AbC123',
    'https://example.com/s/4908885',
  ])
  for (const address of [
    'https://example.com/abc?t=12m35s',
    'https://example.com/doc?id=123#part2',
    'https://example.com/video/BV1xx411c7mD/',
    'https://example.com/%E6%8A%A5',
    `https://example.com/a.pdf?token=${'aB1'.repeat(1000)}`,
    'http://localhost:3000',
  ])
    for (const behind of ['这里讲得好', 'をご覧ください', '에서 확인', '和https://example.com/b', '👈', '|'])
      expect([readLinks(address + behind)[0], renderChatMarkdown(address + behind)]).toEqual([
        address,
        expect.stringContaining(`href="${address}"`),
      ])
  expect(readLinks('li@example.com;wang@example.com')).toHaveLength(2)
  const names = [
    'https://example.com/wiki/C语言',
    'https://example.com/2026年报',
    'https://example.com/v2报告.pdf',
    'https://example.com/s?wd=A4纸',
    'https://example.com/zh-cn/T恤',
    'https://example.com/docs#1-安装',
    'https://example.com/docs#API说明',
    'https://example.com/web2024/安装指南',
    'https://example.com/list?tag=AI工具',
    'https://example.com/css?family=Roboto|Open+Sans',
    'https://example.com/wiki/SNH48(女团)',
    'https://example.com/?from=A1出口&to=B2出口',
  ]
  expect(readLinks(names.join(' '))).toEqual(names)
  expect(readLinks('下载https://example.com/文件/报告v1.2.pdf，见README.md')).toEqual([
    'https://example.com/文件/报告v1.2.pdf',
  ])
  expect(renderChatMarkdown('见 https://example.com/报告。')).toContain(
    '<a href="https://example.com/%E6%8A%A5%E5%91%8A" target="_blank" rel="noopener noreferrer">https://example.com/报告</a>。',
  )
})
