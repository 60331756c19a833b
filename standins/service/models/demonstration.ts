/*
 * Produces fixed answers in place of a language model. demonstrationReply takes the last user
 * text, stripped of its marked blocks, and tries the special cases in order: a finished tool call,
 * a new agent's introduction, a colleague's result, a request for a file. What is left is quoted
 * back in Chinese or English. The order matters, since one text can fit several cases.
 */
import type { Fields } from '../core/router.ts'

export interface Reply {
  text: string
  toolCalls: { name: string; arguments: unknown }[]
  /**
   * Pause after each piece of a streamed answer, in milliseconds.
   */
  pieceMs: number
}

export interface Message {
  role?: string
  content?: unknown
}

interface Tool {
  function?: { name?: string; parameters?: { properties?: Record<string, unknown> } }
}

const PIECE_MS = 12

/**
 * Content is either a string or a list of parts; a part without text, such as a picture, becomes
 * an empty line.
 */
const textOf = (content: unknown): string => {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content.map((part: { text?: unknown }) => (typeof part?.text === 'string' ? part.text : '')).join('\n')
}

/** What the user typed, without the marked blocks that carry attachments and preferences. */
export const lastUserText = (messages: Message[]): string =>
  textOf(messages.findLast((message) => message.role === 'user')?.content)
    .replace(/\[\[QUELVAR_USER_PROMPT_(?:START|END)\]\]/g, '')
    .replace(/\[\[(\w+)_START\]\][\s\S]*?\[\[\1_END\]\]/g, '')
    .replace(/\[\[\w+:[^|\]]*\|([^\]]*)\]\]/g, '$1')
    .trim()

/**
 * Needs a verb followed by a noun or file name at most 24 characters later in Chinese, 40 in
 * English.
 */
const ASKS_FOR_FILE =
  /(写|创建|新建|生成|保存|导出|做).{0,24}(文件|文档|笔记|\.(md|txt|csv|html|json))|\b(write|create|save|make|generate)\b.{0,40}\b(file|document|\w+\.(md|txt|csv|html|json))\b/i

const FILE_TEXT = `# 演示文件

这份文件由 Quelvar 的本机演示模型写入你的工作区。

- 它证明了整条路：对话 → 模型 → 工具 → 文件
- 内容是固定的，演示模型并不理解你的问题
`

/** What a client tells a new agent; people never see it, so the answer quotes only what they wrote. */
const INTRODUCTION = /你的名字叫：(.+?)，你需要通过多轮对话(?:[\s\S]*?核心职责：([\s\S]+))?/

/**
 * With empty duties the sentence that quotes them is left out.
 */
const introduce = (name: string, duties = ''): Reply => ({
  text: `你好，我是${name}。${duties && `你交给我的事，我记下了：${duties}`}\n\n开始之前，想先和你确认三件事：\n\n1. 哪件事最要紧？\n2. 有什么是我不该自己做主的？\n3. 你希望我说话简短一些，还是详细一些？\n\n（这是本机演示模型的固定回答。）`,
  toolCalls: [],
  pieceMs: PIECE_MS,
})

/** The gateway's note that a colleague is done; people never see it, either. */
const COLLEAGUE_IS_DONE = /^task: (.*)$[\s\S]*?^Child result.*\n([\s\S]*?)\n\nAction:/m

/** A plain answer that says what it is; with a tool call when the text asks for a file. */
export function demonstrationReply(body: Fields): Reply {
  const messages = body.messages as Message[]
  const asked = lastUserText(messages)
  // Must come first: after a tool has run, the last user text is still the request for the file,
  // and the same call would be made again without end.
  const toolAnswered = messages.at(-1)?.role === 'tool'
  if (toolAnswered)
    return {
      text: '文件已经写好，可以在工作区里打开它。\n\n（这是本机演示模型的固定回答。）',
      toolCalls: [],
      pieceMs: PIECE_MS,
    }

  // Comes before the file check, because an agent's duties may themselves speak of saving files.
  // No match gives an empty list and so undefined names.
  const [, newName, duties] = INTRODUCTION.exec(asked) ?? []
  if (newName) return introduce(newName, duties)

  const [, task, result] = COLLEAGUE_IS_DONE.exec(asked) ?? []
  if (task) return { text: `“${task}”有结果了：\n\n${result}`, toolCalls: [], pieceMs: PIECE_MS }

  const writer = ((Array.isArray(body.tools) ? body.tools : []) as Tool[]).find(({ function: tool }) =>
    /^(write|write_file|file_write)$/i.test(tool?.name ?? ''),
  )
  if (writer && ASKS_FOR_FILE.test(asked)) {
    // The argument names follow the tool's own schema: properties file_path and content give {
    // file_path: name, content: FILE_TEXT }. Without a fitting property, path and content are
    // used.
    const fields = Object.keys(writer.function?.parameters?.properties ?? {})
    const pathField = fields.find((name) => /path|file/i.test(name)) ?? 'path'
    const textField = fields.find((name) => /content|text|data/i.test(name)) ?? 'content'
    // "写一个 plan.md" gives plan.md; a request that names no file gets the default name.
    const name = /[\w\p{Script=Han}-]+\.(?:md|txt|csv|html|json)\b/iu.exec(asked)?.[0] ?? '演示文件.md'
    return {
      text: '好的，我来写这个文件。',
      toolCalls: [{ name: writer.function?.name ?? 'write', arguments: { [pathField]: name, [textField]: FILE_TEXT } }],
      pieceMs: PIECE_MS,
    }
  }

  // Quotes the last line that is not blank, without the subagent prefix.
  const line =
    asked
      .split('\n')
      .findLast((part) => part.trim())
      ?.replace('[Subagent Task]:', '')
      .trim() ?? ''
  const quoted = line.length > 60 ? `${line.slice(0, 60)}…` : line
  // Text without a single Han character is answered in English; empty text gets the Chinese
  // answer.
  if (asked && !/\p{Script=Han}/u.test(asked)) {
    return {
      text: `You wrote: “${quoted}”\n\nThis is the **demonstration model** of this machine. Its answer is fixed; no language model reads your text.\n\nTo get real answers, set \`QUELVAR_MODEL_BASE_URL\`, \`QUELVAR_MODEL_API_KEY\` and \`QUELVAR_MODEL_NAMES\`, then start again.`,
      toolCalls: [],
      pieceMs: PIECE_MS,
    }
  }
  return {
    text: `收到：“${quoted}”\n\n我是本机的**演示模型**，回答是固定的，并没有大模型在读你的文字。\n\n想得到真正的回答，请设置下面三项后重新启动：\n\n| 设置 | 含义 |\n|---|---|\n| \`QUELVAR_MODEL_BASE_URL\` | 兼容 OpenAI 接口的模型服务地址 |\n| \`QUELVAR_MODEL_API_KEY\` | 它的密钥 |\n| \`QUELVAR_MODEL_NAMES\` | 模型名称，用逗号分开 |\n\n也可以说“写一个文件”，看看我如何调用工具。`,
    toolCalls: [],
    pieceMs: PIECE_MS,
  }
}
