import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sanitizeUploadStem } from '#shared/objectKey.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { machine } from '../core/machine.ts'
import * as storage from '../core/objectStorage.ts'
import { shareHandlers } from './shareUploads.ts'

let host: HostFixture
let uploaded: { text: string; options: storage.OssUploadOptions | undefined } | undefined
/** What came along as files of their own, by the address that the page has for them. */
let beside: Record<string, string> = {}
vi.spyOn(storage, 'uploadLocalFileToOss').mockImplementation(async (file, options) => {
  const text = fs.statSync(file!).size < 1e6 ? fs.readFileSync(file!, 'utf8').replace(/^\uFEFF/, '') : 'big'
  if (uploaded?.options?.objectId)
    beside[`${sanitizeUploadStem(options!.fileStem)}-${options!.objectId}${options!.extension}`] = text
  else uploaded = { text, options }
  return { url: 'https://x/key', key: 'key' } as storage.OssUploadResult
})
beforeEach(() => {
  host = createHostFixture()
})
afterEach(() => {
  uploaded = undefined
  beside = {}
  host.release()
})

function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(host.home, name)), { recursive: true })
    fs.writeFileSync(path.join(host.home, name), text)
  }
}
async function share(html: string, missing: string[] = []): Promise<string> {
  write({ 'site/页.html': html })
  expect(await shareHandlers.uploadLocalHtmlShare({ targetPath: '~/site/页.html' })).toMatchObject({
    success: true,
    url: 'https://x/key',
    size: Buffer.byteLength(html),
    missing,
  })
  expect(fs.readdirSync(machine().tmpDir)).toEqual([])
  return uploaded!.text
}
const data = (type: string, text: string) => `data:${type};base64,${Buffer.from(text).toString('base64')}`

it('folds everything beside a page into it, as it was written', async () => {
  write({
    'site/css/main.css': '@import "more.css";\n@import url(print.css) print;\nb{background:url(../a.png)}</style>',
    'site/css/more.css': 'i{background:url( "dot.png" )}',
    'site/css/print.css': 'p{}',
    'site/css/dot.png': 'dot',
    'site/a.png': 'A',
    'site/a b.svg': 'B',
    'site/late.js': 'late("$&", "</script>", "$1")',
    'site/now.js': 'now()',
  })
  const html =
    await share(`<head><link rel="stylesheet" media="screen" href="css/main.css?v=1"><link href='a.png' rel=x><link rel="shortcut icon" href="a.png">
<script defer src="late.js" data-x="1"></script><script src="now.js"></script></head>
<body><img alt="" src='a%20b.svg#x' srcset="a.png 2x"><script>write('<link rel="stylesheet" href="css/more.css"><img src="a.png">')</script></body>`)
  const more = `${data('text/css;charset=utf-8', `i{background:url("${data('image/png', 'dot')}")}`)}#css/more.css`
  expect(html).toBe(`<head><style media="screen">
i{background:url("${data('image/png', 'dot')}")}
@media print {
p{}
}
b{background:url("${data('image/png', 'A')}")}<\\/style>
</style><link href='a.png' rel=x><link rel="shortcut icon" href="${data('image/png', 'A')}">
<script>
now()
</script></head>
<body><img alt="" src="${data('image/svg+xml', 'B')}" ><script>write('<link rel="stylesheet" href="${more}"><img src="${data('image/png', 'A')}">')</script><script defer data-x="1">
late("$&", "<\\/script>", "$1")
</script>
</body>`)
  expect(uploaded!.options).toMatchObject({
    scene: 'CONVERSATION_SHARE',
    timeoutMs: 45_000,
    fileStem: '页',
    extension: '.html',
  })
})

it('publishes a page in an encoding of its own so that it can be read', async () => {
  const page = path.join(host.home, 'old.html')
  fs.writeFileSync(page, Buffer.concat([Buffer.from('<meta charset="gbk">'), Buffer.from('c4e3bac3', 'hex')]))
  await shareHandlers.uploadLocalHtmlShare({ targetPath: page })
  expect(uploaded!.text).toBe('<meta charset="gbk">你好')
})

it("publishes nothing from outside the page's folder", async () => {
  write({ 'secret.png': 'secret', 'site/.env': 'secret' })
  fs.symlinkSync(path.join(host.home, 'secret.png'), path.join(host.home, 'site', 'link.png'))
  const html = ['link.png', '../secret.png', '.env', '//x/a.png', 'C:\\a.png', '#a', `${host.home}/secret.png`]
    .map((source) => `<img src="${source}">`)
    .join('')
  expect(await share(html, ['link.png', '../secret.png', '.env', `${host.home}/secret.png`])).toBe(html)
})

it('brings everything else along that a page names, and tells what is not there', async () => {
  write({
    'site/图 (1).png': 'P',
    'site/片 头.mp4': 'film',
    'site/菜单.html': '<a href="页.html?id=3&amp;a=1#top">回</a><img src="图 (1).png">',
    'site/价目.xlsx': 'x',
    'site/data.json': '{}',
  })
  const html = await share(
    `<style>body{background:url('图 (1).png')}</style><div style='background-image: url("图%20(1).png")'></div>
<video src=片%20头.mp4 poster="图 (1).png"></video><picture><source srcset="图%20(1).png 1x, b.png 2x"></picture><img src="file://${host.home}/site/图 (1).png">
<a href="菜单.html">菜单</a><a href="价目.xlsx">价目</a><a href="/login">登录</a><a href="#a">a</a><img src="没有.png"><script>fetch('data.json')</script>`,
    ['没有.png'],
  )
  const picture = data('image/png', 'P')
  const [film, menu, prices] = ['film', '<a', 'x'].map((text) =>
    Object.keys(beside).find((name) => beside[name]!.startsWith(text)),
  )
  expect(html)
    .toBe(`<style>body{background:url("${picture}")}</style><div style="background-image: url(&quot;${picture}&quot;)"></div>
<video src="${film}" poster="${picture}"></video><picture><source srcset="${picture}"></picture><img src="${picture}">
<a href="${menu}">菜单</a><a href="${prices}">价目</a><a href="/login">登录</a><a href="#a">a</a><img src="没有.png"><script>fetch('${data('application/json', '{}')}#')</script>`)
  const page = `${sanitizeUploadStem(uploaded!.options!.fileStem)}-${uploaded!.options!.objectId}.html`
  expect(beside[menu!]).toBe(`<a href="${page}?id=3&a=1#top">回</a><img src="${picture}">`)
})

it.each([
  ["fetch('月度 1.json?t=' + Date.now())", "fetch('@' + Date.now())"],
  ['fetch(`月度 1.json?t=${Date.now()}`)', 'fetch(`@`)'],
  ['d3.json("月度 1.json")', 'd3.json("@")'],
  ["Papa.parse('月度 1.json', { download: true })", "Papa.parse('@', { download: true })"],
  ["$.getJSON('./月度 1.json')", "$.getJSON('@')"],
  ["request.open('GET', '月度 1.json')", "request.open('GET', '@')"],
  ["const DATA_URL = '月度 1.json'", "const DATA_URL = '@'"],
  ["$.ajax({ url: '月度 1.json' })", "$.ajax({ url: '@' })"],
  ["ball.src = '月度 1.json'", "ball.src = '@'"],
  ["link.download = '月度 1.json'", "link.download = '月度 1.json'"],
])('a dashboard that says %s has its figures on a phone, too', async (program, shared) => {
  write({ 'site/月度 1.json': '{"a":1}' })
  expect(await share(`<script>${program}</script>`)).toBe(
    `<script>${shared.replace('@', `${data('application/json', '{"a":1}')}#`)}</script>`,
  )
})

it('a shop shows its goods, however its program and its data name their pictures', async () => {
  const goods = '[{"image":"图/茶.png"}]'
  write({ 'site/图/茶.png': 'P', 'site/goods.json': goods, 'site/js/more.js': "export default ['图/茶.png']" })
  const html = await share(
    `<script type="module">import more from './js/more.js'; fetch('goods.json'); const all = [{ name: '茶.png', image: '图/茶.png' }]; a.download = '图/茶.png'</script>`,
  )
  const module = Object.keys(beside).find((name) => name.endsWith('.js'))
  const picture = Object.keys(beside).find((name) => beside[name] === 'P')!
  expect(html).toBe(
    `<script type="module">import more from './${module}'; fetch('${data('application/json', goods.replace('图/茶.png', picture))}#'); const all = [{ name: '茶.png', image: '${picture}' }]; a.download = '图/茶.png'</script>`,
  )
  expect(beside[module!]).toBe(`export default ['${picture}']`)
})

it('a quiz shows the pictures whose names its program puts together, and no others of their folder', async () => {
  const pictures = [
    'img/簋.jpg',
    'img/罍.jpg',
    'img/1.png',
    'img/card_12.png',
    'img/客户身份证.jpg',
    'img/notes.txt',
    '鼎.svg',
  ]
  write({ ...Object.fromEntries(pictures.map((name) => [`site/${name}`, name])), 'site/list.json': '[{"name":"罍"}]' })
  const page = (program: string) => share(`<p>鼎</p><script>fetch('list.json'); ${program}</script>`)
  const readNames = () => Object.values(beside).toSorted()
  await page('const one = [\'簋\']; box.innerHTML = `<img src="img/${v.name}.jpg">`; x.src = `img/card_${i}.png`')
  expect(readNames()).toEqual(['img/card_12.png', 'img/簋.jpg', 'img/罍.jpg'])
  ;[uploaded, beside] = [undefined, {}]
  const html = await page("const one = ['簋.jpg']; x.src = 'img/' + one[0]; y.src = 'img/' + (i + 1) + '.png'")
  expect(readNames()).toEqual(['img/1.png', 'img/簋.jpg'])
  const address = Object.keys(beside).find((name) => beside[name] === 'img/簋.jpg')
  expect(html).toContain(`"img/簋.jpg":"${address}"`)
  expect(html.indexOf('"img/簋.jpg"')).toBeLessThan(html.indexOf('fetch('))
})

it('a chart has the figures of each place that its program asks for', async () => {
  write({ 'site/东湖.csv': '8.1', 'site/客户.csv': 'secret' })
  const html = await share(`<select><option value="东湖"></select><script>fetch(\`\${site}.csv\`)</script>`)
  expect(html).toContain(`${JSON.stringify({ '东湖.csv': data('text/csv;charset=utf-8', '8.1') }).slice(0, 20)}`)
  expect(html).not.toContain('客户')
})

it('an album shows what it loads late, and photos whose names hold signs of addresses', async () => {
  const photos = ['photos/竖拍_转90.jpg', 'photos/外景.jpg', 'photos/婚礼-精修#12.jpg', 'photos/50%预览.jpg']
  write(Object.fromEntries(photos.map((name) => [`site/${name}`, name])))
  const html = await share(
    `<img class="lazy" data-src="${photos[0]}"><script>const all = ['婚礼-精修#12.jpg', '50%预览.jpg']
grid.innerHTML = '<img data-src="${photos[1]}" src="data:,">' + all.map((name) => \`<img src="./photos/\${encodeURIComponent(name)}">\`)</script>`,
  )
  const [upright, outside, first, second] = photos.map((name) =>
    Object.keys(beside).find((each) => beside[each] === name),
  )
  expect(html).toContain(`<img class="lazy" data-src="${upright}"><script>(`)
  expect(html).toContain(`<img data-src="${outside}" src="data:,">`)
  for (const named of [`"${photos[2]}":"${first}"`, `"${photos[3]}":"${second}"`]) expect(html).toContain(named)
})

it('a quotation changes its style for the customer, too', async () => {
  const sheets = Object.fromEntries(['wood', 'film', 'fresh'].map((name) => [`styles/${name}.css`, `.${name}{}`]))
  write(Object.fromEntries(Object.entries(sheets).map(([name, css]) => [`site/${name}`, css])))
  const [wood, film, fresh] = Object.entries(sheets).map(
    ([name, css]) => `${data('text/css;charset=utf-8', css)}#${name}`,
  )
  const links = (...[first, second]: Array<string | undefined>) =>
    `<link rel="stylesheet" id="theme" href="${first}"><link rel="stylesheet" href="${second}" disabled>`
  const program = (name: string | undefined) => `<body onclick="theme.href = '${name}'">`
  expect(await share(links('styles/wood.css', 'styles/film.css') + program('styles/fresh.css'))).toBe(
    links(wood, film) + program(fresh),
  )
  uploaded = undefined
  const html = await share(
    `<select onchange="theme.href = 'styles/' + this.value + '.css'"><option value="film"></select>`,
  )
  expect(html).toContain(JSON.stringify({ 'styles/film.css': film }))
  expect(html).toMatch(/^<select[^]*<\/select><script>/)
  // A cover that has no room in the page is still seen.
  ;[uploaded, beside] = [undefined, {}]
  write({ 'site/big.png': '', 'site/cover.css': 'b{background:url(big.png)}' })
  fs.truncateSync(path.join(host.home, 'site/big.png'), 13 * 1024 * 1024)
  const covered = await share('<link rel="stylesheet" id="cover" href="cover.css">')
  expect(covered).toBe(`<style id="cover">\nb{background:url("${Object.keys(beside)[0]}")}\n</style>`)
})

it('a dashboard leads to its other pages, however its program says so', async () => {
  write({ 'site/明细.html': '明细' })
  const html = await share(
    `<button onclick="location.href='明细.html'">明细</button><script>menu.innerHTML = '<a href="明细.html">明细</a>'</script>`,
  )
  const [page] = Object.keys(beside)
  expect(html).toBe(
    `<button onclick="location.href='${page}'">明细</button><script>menu.innerHTML = '<a href="${page}">明细</a>'</script>`,
  )
})

it('a simulation runs for others with its modules, and theirs', async () => {
  write({
    'site/js/main.js': "import { fall } from './physics.js'\nfall()",
    'site/js/physics.js': 'import * as units from "../units.mjs"\nexport const fall = () => new Audio("hit.mp3")',
    'site/units.mjs': 'export const g = 9.8',
    'site/hit.mp3': 'sound',
  })
  const html = await share(
    `<script type="module" src="js/main.js"></script><script type="module">import('./units.mjs'); new Audio('hit.mp3')</script>`,
  )
  const [physics, units, hit] = ['physics', 'units', 'hit'].map((name) =>
    Object.keys(beside).find((each) => each.startsWith(name)),
  )
  expect(html).toBe(
    `<script type="module">\nimport { fall } from './${physics}'\nfall()\n</script><script type="module">import('./${units}'); new Audio('${hit}')</script>`,
  )
  expect(beside[physics!]).toContain(`import * as units from "./${units}"`)
  expect(beside[units!]).toBe('export const g = 9.8')
})

it('puts what is too large for the page beside it', async () => {
  write({ 'site/big.png': '', 'site/small.png': 's' })
  fs.truncateSync(path.join(host.home, 'site/big.png'), 13 * 1024 * 1024)
  const html = await share('<img src="big.png"><img src="small.png"><img src="big.png">')
  const [big] = Object.keys(beside)
  expect([html, beside]).toEqual([
    `<img src="${big}"><img src="${data('image/png', 's')}"><img src="${big}">`,
    { [big!]: 'big' },
  ])
})

it('uploads documents as they are, with the text of short ones', async () => {
  write({ 'notes.MD': '# 标题', 'a.csv': '1' })
  const upload = (name: string) =>
    shareHandlers.uploadLocalShareFile({ targetPath: name, workspace: host.home, scene: 'X', timeoutMs: 0 })
  expect(await upload('notes.MD')).toMatchObject({
    success: true,
    name: 'notes.MD',
    extension: '.md',
    fileType: 'markdown',
    previewContent: '# 标题',
    previewUnavailableReason: '',
  })
  expect(uploaded!.options).toMatchObject({ scene: 'X', timeoutMs: 45_000 })
  fs.truncateSync(path.join(host.home, 'notes.MD'), 3 * 1024 * 1024)
  expect(await upload('notes.MD')).toMatchObject({
    success: true,
    previewContent: '',
    previewUnavailableReason: expect.stringContaining('2MB'),
  })
  expect(await upload('a.csv')).toEqual({ success: false, error: '仅支持上传 Markdown、Excel、Word 和 PDF 文件' })
  expect(await upload('gone.pdf')).toEqual({ success: false, error: '本地文件不存在' })
})
