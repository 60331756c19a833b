import { randomUUID } from 'node:crypto'
import { plain, route, text, tokenOf, type Fields, type Plain, type Route } from '../core/router.ts'
import type { World } from '../core/world.ts'
import { describeSkill, SKILLS } from '../skills/catalogue.ts'

interface Key {
  id: string
  key: string
}

const ask = (status: number, body: Fields): Plain => plain('application/json', JSON.stringify(body), status)

/** What somebody has written; the rest of a new agent's memory is an English form without answers. */
const firstLines = (content: string): string[] =>
  content
    .split('\n')
    .map((line) =>
      line
        .replace(/^[#>*\-\s]+/, '')
        .replaceAll('**', '')
        .trim(),
    )
    .filter((line) => line.length > 3 && /\p{Script=Han}/u.test(line))

const fieldOf = (content: string, label: string): string =>
  new RegExp(`\\*\\*${label}:\\*\\*[ \\t]*(.+)`, 'i').exec(content)?.[1]?.trim() ?? ''

/** Plain rules stand in for the prompts of the real workflows. */
const WORKFLOWS: Record<string, (world: World, inputs: Fields) => Fields> = {
  skillRecommendation(world, inputs) {
    const wanted = text(inputs.query).toLowerCase()
    const installed = text(inputs.installed_skills).split(',')
    const pairs = [...wanted].slice(1).map((sign, index) => wanted[index]! + sign)
    const score = (words: string) => pairs.filter((pair) => words.toLowerCase().includes(pair)).length
    const ranked = SKILLS.filter(({ title }) => !installed.includes(title))
      .map((skill) => ({
        skill,
        score: score(`${skill.title} ${skill.description} ${skill.intro} ${skill.prompt} ${skill.slug}`),
      }))
      .sort((one, other) => other.score - one.score)
    // A shared common word alone is no recommendation.
    const fitting = ranked.filter((found) => found.score > 0 && found.score * 2 >= ranked[0]!.score)
    return { skills: (fitting.length ? fitting : ranked).slice(0, 4).map(({ skill }) => describeSkill(world, skill)) }
  },
  agentIntroduction(_world, { content }) {
    const memory = text(content)
    const lines = firstLines(memory)
    const name = fieldOf(memory, 'Name') || lines[0] || '我的助手'
    const vibe = fieldOf(memory, 'Vibe') || lines[1] || '可靠、直接'
    const result = {
      name,
      note: `${name}，${vibe}`.slice(0, 60),
      style: vibe.slice(0, 40),
      question: ['你能帮我做什么？', '我们从哪件事开始？', '给我看一个例子'],
    }
    return { result: JSON.stringify(result) }
  },
  agentPublishPolish(_world, { content }) {
    const memory = text(content)
    const lines = firstLines(memory)
    const name = fieldOf(memory, 'Name')
    const summary = (fieldOf(memory, 'Vibe') || lines[0] || '帮你把事情做完').slice(0, 60)
    const items = [...lines.slice(1, 5), '说清要求，就能拿到可以直接用的结果']
      .map((line) => `<li>${line.replace(/[<>&]/g, '')}</li>`)
      .join('')
    return {
      result: JSON.stringify({
        name,
        summary,
        description: `<p>${summary.replace(/[<>&]/g, '')}</p><ul>${items}</ul>`,
        tags: ['效率', '助手', '实用'],
      }),
    }
  },
  requirementPolish(_world, { description }) {
    const title = text(description)
    return {
      text: `## 目标\n\n${title}\n\n## 交付内容\n\n- 可以直接使用的成果文件\n- 一页使用说明\n\n## 验收标准\n\n- 覆盖上述目标，没有明显错误\n- 提供一次免费修改\n\n## 时间\n\n接单后 3 天内完成初稿`,
    }
  },
}

/** One key for each workflow, made at the first start. */
export function workflowKeys(world: World): Record<string, string> {
  const kept = world.store.of<Key>('workflow-key')
  const keyOf = (id: string) =>
    kept.get(id) ?? kept.put({ id, key: `app-${randomUUID().replaceAll('-', '').slice(0, 24)}` })
  return Object.fromEntries(Object.keys(WORKFLOWS).map((id) => [id, keyOf(id).key]))
}

export const workflowRoutes: Route[] = [
  route(
    'POST /v1/workflows/run',
    ({ world, request, body }) => {
      const key = tokenOf(request)
      const [name] = Object.entries(workflowKeys(world)).find(([, known]) => known === key) ?? []
      if (!name) return ask(401, { code: 'unauthorized', message: 'Access token is invalid', status: 401 })
      const outputs = WORKFLOWS[name]!(world, (body.inputs ?? {}) as Fields)
      const id = randomUUID()
      return ask(200, {
        workflow_run_id: id,
        task_id: randomUUID(),
        data: { id, status: 'succeeded', outputs, error: null, elapsed_time: 0.1 },
      })
    },
    { anyone: true },
  ),
]
