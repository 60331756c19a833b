import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { startProgram } from '../scripts/localService.ts'
import { readTranscriptMessagePage } from '../src/host/chat/transcripts.ts'
import { createBenchFolder, median } from './support/client.ts'

const GIB = 1024 ** 3
const PAGE = 100
const RUNS = 31
const PARAGRAPH =
  '这一段回答解释了图表里的三个数字，以及它们为什么在三月之后一起上升。The second half says what to do next, and why.\n\n'

/** A long chat: questions, tools with their results, answers of all lengths. */
function writeTranscript(file: string): void {
  const line = (number: number) => {
    const message = [
      { role: 'user', content: `[Tue 2026-01-06 10:20 GMT+8] 第 ${number} 个问题` },
      {
        role: 'assistant',
        content: [
          { type: 'text', text: '我先读一下。' },
          { type: 'toolCall', id: `call-${number}`, name: 'read' },
        ],
      },
      {
        role: 'toolResult',
        toolName: 'read',
        toolCallId: `call-${number - 1}`,
        content: [{ type: 'text', text: PARAGRAPH.repeat(number % 60) }],
      },
      {
        role: 'assistant',
        content: [{ type: 'text', text: `${number} ${PARAGRAPH.repeat(number % 20)}` }],
        stopReason: 'stop',
      },
    ][number % 4]
    return `${JSON.stringify({ type: 'message', id: `m${number}`, timestamp: new Date(1_700_000_000_000 + number * 1000).toISOString(), message })}\n`
  }
  const handle = fs.openSync(file, 'w')
  for (let size = 0, number = 0; size < GIB; number += 10_000) {
    size += fs.writeSync(handle, Array.from({ length: 10_000 }, (_, at) => line(number + at)).join(''))
  }
  fs.closeSync(handle)
}

export async function run() {
  const { folder, remove } = createBenchFolder()
  try {
    const file = path.join(folder, 's.jsonl')
    writeTranscript(file)
    const measure = async (work: () => unknown) => {
      const times: number[] = []
      for (let round = 0; round < RUNS; round++) {
        const started = performance.now()
        await work()
        times.push(performance.now() - started)
      }
      return median(times)
    }
    const value = await measure(() => readTranscriptMessagePage(file, 's', { limit: PAGE }))
    const tail = await measure(() => spawnSync('tail', ['-n', String(PAGE), file]))

    const walk = startProgram('bench/support/walkTranscript.ts', { TRANSCRIPT: file }, 'pipe')
    const [{ messages, memory, seconds }] = (await once(walk, 'message')) as [
      { messages: number; memory: number; seconds: number },
    ]
    return [
      {
        name: `the last ${PAGE} messages of a transcript of 1 GB`,
        value,
        unit: 'ms',
        yardstick: { name: `tail -n ${PAGE}`, value: tail },
        aim: 'at most 3 ×',
      },
      {
        name: `memory of the host that has read all its ${messages} messages, page by page (${seconds} s)`,
        value: memory,
        unit: 'MB',
        aim: 'under 150 MB',
      },
    ]
  } finally {
    remove()
  }
}
