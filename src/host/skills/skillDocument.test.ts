import { describe, expect, it } from 'vitest'
import { describeSkillDocument, parseSkillMarkdownFrontmatter, parseSkillMarkdownSections } from './skillDocument.ts'
import {
  composeSkillTextWithinLimit,
  inferSkillPromptText,
  normalizeSkillHeadingKey,
  normalizeSkillMarkdownText,
} from './skillText.ts'

const frontmatterOf = (...lines: string[]) =>
  Object.fromEntries(parseSkillMarkdownFrontmatter(['---', ...lines, '---', 'body'].join('\n')).frontmatter)

describe('front matter', () => {
  it.each([
    [
      'a text over several lines',
      ['description: |', '  one', '  two', 'name: x'],
      { description: '| one two', name: 'x' },
    ],
    ['bare words in brackets, which are no list', ['points: [fast, small]'], { points: '[fast, small]' }],
    ['lists and maps as JSON5', ['points: [\'a\', "b",]', 'meta: {x: 1}'], { points: ['a', 'b'], meta: { x: 1 } }],
    ['a list that a foreign line ends', ['points:', '- "a"', '  -  b', 'no key', '- c'], { points: ['a', 'b'] }],
    ['a nested map as text of its parent', ['env:', '  KEY: value', '# comment'], { env: 'KEY: value' }],
    ['the last of two equal keys', ['name: a', "name: 'b'"], { name: 'b' }],
    ['keys that every object has', ['constructor:', '- x'], { constructor: ['x'] }],
  ])('reads %s', (_case, lines, expected) => {
    expect(frontmatterOf(...lines)).toEqual(expected)
  })

  it('reads a damaged one of fifty thousand lines at once', () => {
    const { tags, text } = frontmatterOf(
      'tags:',
      ...Array.from({ length: 50_000 }, () => '- a'),
      'text: a',
      ...Array.from({ length: 50_000 }, () => ' a'),
    )
    expect([tags, String(text)].map((value) => (value as string).length)).toEqual([50_000, 100_001])
  })

  it.each([
    ['---\r\nname: a\r\n---\r\nbody\r\n', 'a', 'body\n'],
    ['---\n---\nname: a\n---\nbody', undefined, '---\n---\nname: a\n---\nbody'],
    ['---\nname: a', undefined, '---\nname: a'],
    ['text\n---\nname: a\n---', undefined, 'text\n---\nname: a\n---'],
  ])('ends where it should in %j', (text, name, body) => {
    const parsed = parseSkillMarkdownFrontmatter(text)
    expect([parsed.frontmatter.get('name'), parsed.body]).toEqual([name, body])
  })
})

describe('texts', () => {
  it.each([
    ['**See** [the `docs`](https://x.y/a_(b)) | <b>now</b>：', 'See the docs now'],
    ['![logo](https://x.y/a.png) [x] done', 'https://x.y/a.png done'],
    ['- _See_ snake_case, __init__.py, ____', 'See snake_case, __init__.py,'],
    ['1 < 2 and 3 > 2', '1 < 2 and 3 > 2'],
  ])('%s', (text, plain) => {
    expect(normalizeSkillMarkdownText(text)).toBe(plain)
  })

  it('are joined whole, and only the first is ever cut', () => {
    expect(composeSkillTextWithinLimit(['a'.repeat(200), 'b'.repeat(59)])).toHaveLength(260)
    expect(composeSkillTextWithinLimit(['a'.repeat(200), 'b'.repeat(60), 'c'])).toHaveLength(200)
    expect(composeSkillTextWithinLimit(['a'.repeat(300)])).toBe(`${'a'.repeat(260)}...`)
  })

  it.each([
    ['This skill should be used when the user asks for weather forecasts.', 'Can you help with weather forecasts?'],
    ['当用户需要查询天气时使用', '请帮我处理：查询天气'],
    ['A tool.', '请使用“天气”帮我处理当前任务，并输出清晰结果。'],
  ])('a request is guessed from %s', (description, prompt) => {
    expect(inferSkillPromptText('天气', description)).toBe(prompt)
  })

  it('headings are found by key, code blocks hold none', () => {
    expect(['How-to **Use**', '使用方法：', '执行流程（必读）'].map(normalizeSkillHeadingKey)).toEqual([
      'how to use',
      '使用方法',
      '执行流程 必读',
    ])
    const { title, root, topSections } = parseSkillMarkdownSections(
      '# T\nroot\n## Usage\n```\n# not a title\n## nor this\n```\n### Part\n## usage\nmore',
    )
    expect([title, root, [...topSections.keys()]]).toEqual(['T', 'root', ['__root__', 'usage']])
    expect(topSections.get('usage')).toBe('```\n# not a title\n## nor this\n```\n### Part\nmore')
  })
})

it('describes a skill that brings no texts of its own', () => {
  const meta = describeSkillDocument(
    [
      '---',
      'name: web_search',
      'description: Finds pages. Use it when the user asks for sources.',
      'homepage: https://x.y/a_b',
      'category: Tools',
      '---',
      'Intro ![x](https://x.y/logo_1.png)',
      '',
      '## Workflow',
      '### Prepare',
      '- Read the question',
      '- https://x.y',
      '1. Read the question',
      '### Search',
      '* Try **two** words',
      '## Example Output',
      '```markdown',
      'json',
      '| a | b |',
      '',
      '',
      '* first',
      '```',
      'npm run x',
    ].join('\n'),
    'folder',
  )
  expect(meta).toEqual({
    slug: 'web-search',
    name: 'web_search',
    title: 'Web Search',
    summary: 'Finds pages.',
    intro: 'Finds pages.',
    description: 'Finds pages. Use it when the user asks for sources. Intro https://x.y/logo_1.png',
    logo: 'https://x.y/logo_1.png',
    points: ['Prepare: Read the question', 'Search: Try two words'],
    prompt: 'Can you help with sources?',
    previewText: '| a | b |\n\n- first',
    previewLabel: 'Web Search 输出示例',
    badge: '',
    typeId: '',
    typeName: 'Tools',
    version: '',
    packageUrl: 'https://x.y/a_b',
  })
  expect(describeSkillDocument('', 'web-search')).toMatchObject({
    title: 'Web Search',
    slug: 'web-search',
    description: '',
    points: [],
  })
})
