/** The market's wall of cases on a page of its own. `market.ts` drives it through `window.wall`. */
import { createPinia } from 'pinia'
import { createApp, h } from 'vue'
import CasesTab from '#page/apps/hub/CasesTab.vue'
import '#page/look/ground.css'
import '#page/look/tokens.css'
import '#page/look/pieces.css'
import { mountIconSprite } from '#page/look/icons.ts'
import Iconfont from '#page/look/Iconfont.vue'
import { request } from '#page/service/request.ts'

const PAGE_SIZE = 20
const CASES = 500
const SHAPES = ['800x450', '600x800', '800x800', '640x480', '500x900']
const WORDS = [
  '十二家门店的一页周报',
  '48 平米的小店怎么放下 36 个座位',
  '给女儿的睡前绘本《鲸鱼借走了月亮》，配音是她自己',
  '春季菜单',
]

const describeCase = (n: number) => ({
  id: n,
  title: `${WORDS[n % WORDS.length]} ${n}`,
  authorName: `作者 ${n % 17}`,
  likeCount: (n * 7) % 900,
  liked: n % 5 === 0,
  mediaType: 1 + (n % 3),
  coverImage: `https://pictures.example/${SHAPES[n % SHAPES.length]}/${n}.svg`,
})
request.get = async (path, { params = {} } = {}) => {
  if (!path.endsWith('/list') || path.includes('category')) return { code: 200, data: [] }
  const from = (Number(params.pageNum) - 1) * PAGE_SIZE
  return {
    code: 200,
    data: {
      records: Array.from({ length: PAGE_SIZE }, (_, at) => describeCase(from + at + 1)),
      pageNum: params.pageNum,
      pageSize: PAGE_SIZE,
      total: CASES,
    },
  }
}

const nextFrame = () =>
  new Promise<number>((resolve) => {
    requestAnimationFrame(resolve)
  })
const findScroller = () => document.querySelector<HTMLElement>('.scroller')!
const eyes = { areOpen: false }
let seen: Promise<number[]>

async function watchFrames(): Promise<number[]> {
  const frames: number[] = []
  for (let last = await nextFrame(); eyes.areOpen;) {
    const time = await nextFrame()
    frames.push(time - last)
    last = time
  }
  return frames
}

const stage = {
  async begin() {
    mountIconSprite()
    const frame = { keyword: () => '', clearKeyword: () => undefined, toTop: () => undefined }
    createApp({
      render: () => h('div', { class: 'scroller', style: 'height:100%;overflow:hidden auto' }, h(CasesTab, { frame })),
    })
      .use(createPinia())
      .component('Iconfont', Iconfont)
      .mount('#app')
    while (document.querySelectorAll('article').length < CASES) {
      findScroller().scrollTop += 400
      await nextFrame()
    }
  },
  /** The same cards under the same bar, in plain columns that no program looks after. */
  async makePlain() {
    const wall = document.querySelector<HTMLElement>('.wall')!
    const width = getComputedStyle(wall).getPropertyValue('--card-width')
    const columns = Array.from({ length: 5 }, (_, column) => {
      const cards = [...wall.children]
        .filter((_card, at) => at % 5 === column)
        .map((card) => card.outerHTML.replace(/ (?:style="transform[^"]*"|data-placed="\w+")/g, ''))
      return `<div style="display:grid;gap:18px;width:${width}">${cards.join('')}</div>`
    })
    const bar = document.querySelector('.filters')!.outerHTML
    document.querySelector('#app')!.innerHTML =
      `<div class="scroller" style="height:100%;overflow:hidden auto">${bar}<div style="display:flex;align-items:flex-start;gap:18px;padding:24px 32px">${columns.join('')}</div></div>`
  },
  async toTop() {
    findScroller().scrollTop = 0
    for (let frame = 0; frame < 60; frame += 1) await nextFrame()
  },
  watch() {
    eyes.areOpen = true
    seen = watchFrames()
  },
  async end() {
    eyes.areOpen = false
    const frames = await seen
    return {
      fps: (frames.length * 1000) / frames.reduce((sum, each) => sum + each, 0),
      late: frames.filter((each) => each > 32).length,
      longest: Math.round(Math.max(...frames)),
    }
  },
}
declare global {
  interface Window {
    wall: typeof stage
  }
}
window.wall = stage
