/*
 * Serves chat completions, embeddings and the model list in the format of the OpenAI API, for the
 * account that owns the model key. complete checks the request and then chooses: a scripted reply
 * comes first, then the user's own endpoint through forward, and otherwise the demonstration. A
 * local reply becomes a Turn, which streamReply or wholeReply puts into its final form. Local
 * replies are charged before they are sent, relayed ones afterwards, when their usage has been
 * seen.
 */
import { createHash } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { changePoints, users, type User } from '../account/users.ts'
import { Plain, plain, route, tokenOf, wholeNumber, type Call, type Fields, type Route } from '../core/router.ts'
import type { World } from '../core/world.ts'
import { models } from './catalogue.ts'
import { demonstrationReply, lastUserText, type Reply } from './demonstration.ts'

const PATH = '/api/llm/openai/v1'

interface Usage {
  prompt_tokens: number
  completion_tokens: number
  total_tokens: number
}

/**
 * Errors take the shape that clients of the OpenAI API expect.
 */
const failure = (status: number, message: string, code: string): Plain =>
  plain('application/json', JSON.stringify({ error: { message, type: 'invalid_request_error', code } }), status)

/** Runs an answer for the account whose model key came with the request. */
const forKey = (answer: (call: Call, user: User) => Plain | Promise<Plain>) => (call: Call) => {
  const key = tokenOf(call.request)
  // Without a key no lookup is made, so an absent key cannot match an account that has none.
  const user = key ? users(call.world).find(({ llmApiKey }) => llmApiKey === key) : undefined
  if (!user) return failure(401, 'Incorrect API key provided.', 'invalid_api_key')
  return answer(call, user)
}

/**
 * A rough estimate of two UTF-16 units to a token, rounded up and at least 1: "hello" counts as 3.
 */
const tokensIn = (text: string): number => Math.max(1, Math.ceil(text.length / 2))

function charge(world: World, user: User, modelName: string, usage: Usage): void {
  const model = models(world).find((known) => known.modelName === modelName)
  // Rounded up, and never less than one point: 3000 tokens on demo-light are 3 × 0.5 × 0.8 = 1.2,
  // so 2 points. A model that is no longer listed is charged with factors of 1.
  const price = Math.ceil((usage.total_tokens / 1000) * (model?.multiplier ?? 1) * (model?.discount ?? 1))
  changePoints(world, user.id, -Math.max(1, price), {
    bizType: 'LLM_CONSUME',
    bizTypeText: '模型消耗',
    modelName: model?.label ?? modelName,
    uncachedPromptTokens: usage.prompt_tokens,
    cachedPromptTokens: 0,
    completionTokens: usage.completion_tokens,
    totalTokens: usage.total_tokens,
  })
}

/**
 * The u flag counts whole code points, so an emoji outside the basic plane is not cut in half.
 * Empty text gives no pieces.
 */
const piecesOf = (text: string): string[] => text.match(/[\s\S]{1,6}/gu) ?? []

interface Turn {
  id: string
  model: string
  reply: Reply
  usage: Usage
}

const head = ({ id, model }: Turn, object: string) => ({ id, object, created: Math.floor(Date.now() / 1000), model })

/**
 * Arguments go out as a JSON string, not an object. The index belongs to the streamed form;
 * wholeReply removes it.
 */
const toolCalls = ({ reply }: Turn) =>
  reply.toolCalls.map((call, index) => ({
    index,
    id: `call_${index}_${Date.now().toString(36)}`,
    type: 'function',
    function: { name: call.name, arguments: JSON.stringify(call.arguments) },
  }))

async function streamReply(response: ServerResponse, turn: Turn, withUsage: boolean): Promise<void> {
  response.writeHead(200, { 'content-type': 'text/event-stream;charset=utf-8', 'cache-control': 'no-cache' })
  const start = head(turn, 'chat.completion.chunk')
  const send = (fields: Fields) => response.write(`data: ${JSON.stringify({ ...start, ...fields })}\n\n`)
  const delta = (delta: Fields, finish: string | null = null) =>
    send({ choices: [{ index: 0, delta, finish_reason: finish }] })
  // The role goes out once, ahead of the text.
  delta({ role: 'assistant', content: '' })
  for (const piece of piecesOf(turn.reply.text)) {
    // Stops when the client has gone, instead of waiting through the remaining pieces.
    if (response.destroyed) return
    delta({ content: piece })
    await wait(turn.reply.pieceMs)
  }
  const calls = toolCalls(turn)
  if (calls.length) delta({ tool_calls: calls })
  delta({}, calls.length ? 'tool_calls' : 'stop')
  // The usage has a chunk of its own with empty choices, sent only if the client asked for it.
  if (withUsage) send({ choices: [], usage: turn.usage })
  response.end('data: [DONE]\n\n')
}

function wholeReply(turn: Turn): Plain {
  const calls = toolCalls(turn).map(({ index: _index, ...call }) => call)
  const message = {
    role: 'assistant',
    content: turn.reply.text || null,
    ...(calls.length ? { tool_calls: calls } : {}),
  }
  return plain(
    'application/json',
    JSON.stringify({
      ...head(turn, 'chat.completion'),
      choices: [{ index: 0, message, finish_reason: calls.length ? 'tool_calls' : 'stop' }],
      usage: turn.usage,
    }),
  )
}

const complete = forKey(async (call, user) => {
  const { world, body } = call
  const model = String(body.model ?? '')
  if (!models(world).some(({ modelName }) => modelName === model)) {
    return failure(404, `The model '${model}' does not exist.`, 'model_not_found')
  }
  if (!Array.isArray(body.messages) || !body.messages.length)
    return failure(400, "'messages' must not be empty.", 'invalid_messages')
  // Asks only for a positive balance, since the price is not known until there is an answer.
  if (user.points <= 0) return failure(402, '积分不足，请充值后继续使用', 'insufficient_points')
  const asked = lastUserText(body.messages)
  // Each scripted reply serves one request: the first whose `asked` occurs in the user's text is
  // taken out of the list. It wins over the user's own endpoint, too.
  const at = world.script.modelReplies.findIndex((reply) => asked.includes(reply.asked))
  // The test for a negative index is needed because splice(-1, 1) would remove the last reply.
  const [scripted] = at < 0 ? [] : world.script.modelReplies.splice(at, 1)
  if (world.upstream && !scripted) return forward(call, user, model)

  const reply = scripted ?? demonstrationReply(body)
  const promptTokens = tokensIn(JSON.stringify(body.messages))
  const completionTokens = tokensIn(reply.text + JSON.stringify(reply.toolCalls))
  const usage = {
    prompt_tokens: promptTokens,
    completion_tokens: completionTokens,
    total_tokens: promptTokens + completionTokens,
  }
  const turn = { id: `chatcmpl-${world.store.nextId()}`, model, reply, usage }
  // Charged before sending, so a client that breaks off the stream has still paid.
  charge(world, user, model, usage)
  const options = body.stream_options as { include_usage?: boolean } | undefined
  return body.stream === true
    ? new Plain((response) => streamReply(response, turn, options?.include_usage === true))
    : wholeReply(turn)
})

/** Hands the request to the user's own endpoint and its answer back as it comes. */
async function forward({ world, body }: Call, user: User, model: string): Promise<Plain> {
  const upstream = world.upstream!
  const gone = new AbortController()
  // Streams report usage only on request, and charge depends on it, so the option is set whatever
  // the client sent. The client therefore receives the usage chunk as well.
  const asked = body.stream === true ? { ...body, stream_options: { include_usage: true } } : body
  let answer: Response
  try {
    answer = await fetch(`${upstream.baseUrl}/chat/completions`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${upstream.apiKey}` },
      body: JSON.stringify(asked),
      signal: gone.signal,
    })
  } catch (error) {
    // fetch reports a general failure and keeps the actual reason in its cause.
    const cause = error instanceof Error && error.cause instanceof Error ? error.cause.message : String(error)
    return failure(502, `模型服务无法连接：${cause}`, 'upstream_unreachable')
  }
  return new Plain(async (response) => {
    // Ends the upstream request when the client leaves. The event also follows a normal end, where
    // aborting no longer matters.
    response.once('close', () => gone.abort())
    response.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? 'application/json' })
    if (!answer.body) return void response.end()
    // The usage stands in the last lines of the answer.
    let tail = ''
    // Passes chunks on unchanged and keeps the last 4000 characters for the usage. A character
    // split between two chunks garbles only this copy, not what the client gets.
    const watched = async function* (source: AsyncIterable<Buffer>) {
      for await (const chunk of source) {
        tail = (tail + chunk.toString('utf8')).slice(-4000)
        yield chunk
      }
    }
    try {
      await pipeline(Readable.fromWeb(answer.body as never), watched, response)
    } catch {
      // Status and headers are already out, so breaking the connection is the only way left to
      // signal the failure.
      response.destroy()
    }
    // Also reached after a broken transfer. A count that is not in the tail becomes 0, and charge
    // then takes its minimum of one point.
    const counted = (name: string) => Number(new RegExp(`"${name}"\\s*:\\s*(\\d+)`).exec(tail)?.[1] ?? 0)
    const usage = {
      prompt_tokens: counted('prompt_tokens'),
      completion_tokens: counted('completion_tokens'),
      total_tokens: counted('total_tokens'),
    }
    if (answer.ok) charge(world, user, model, usage)
  })
}

const VECTOR_LENGTH = 1024

/** Texts that share words lie close together: enough for a memory search on this machine. */
function embed(text: string, length = VECTOR_LENGTH): number[] {
  const vector = Array.from({ length }, () => 0)
  const words = text.toLowerCase().match(/[a-z0-9]+|\p{Script=Han}/gu) ?? []
  // Adds neighbouring pairs to the single words: "red fox runs" also gives "red fox" and "fox
  // runs", so word order has some weight.
  const grams = [...words, ...words.slice(1).map((word, index) => `${words[index]} ${word}`)]
  for (const gram of grams) {
    // The hash only spreads the grams: four bytes choose the place and the fifth the sign, so that
    // grams sharing a place tend to cancel out rather than add up.
    const hash = createHash('md5').update(gram).digest()
    const place = hash.readUInt32LE(0) % length
    vector[place] = vector[place]! + (hash[4]! % 2 ? 1 : -1)
  }
  // Scales to length 1, which makes a dot product equal the cosine. Text without words has size 0;
  // dividing by 1 keeps its zeros from becoming NaN.
  const size = Math.hypot(...vector) || 1
  return vector.map((value) => value / size)
}

const embeddings = forKey(({ body }) => {
  const inputs = (Array.isArray(body.input) ? body.input : [body.input]).map(String)
  const length = wholeNumber(body.dimensions, VECTOR_LENGTH, 1, 4096)
  const used = inputs.reduce((sum, input) => sum + tokensIn(input), 0)
  const data = inputs.map((input, index) => {
    const vector = embed(input, length)
    // The base64 form holds raw 32-bit floats, four bytes each: 1024 values make 4096 bytes.
    const embedding =
      body.encoding_format === 'base64' ? Buffer.from(new Float32Array(vector).buffer).toString('base64') : vector
    return { object: 'embedding', index, embedding }
  })
  return plain(
    'application/json',
    JSON.stringify({
      object: 'list',
      data,
      model: body.model,
      usage: { prompt_tokens: used, total_tokens: used },
    }),
  )
})

const list = forKey(({ world }) =>
  plain(
    'application/json',
    JSON.stringify({
      object: 'list',
      data: models(world).map(({ modelName }) => ({ id: modelName, object: 'model', owned_by: 'quelvar-local' })),
    }),
  ),
)

/**
 * Open to anyone at the router, because these callers are identified by their model key, which
 * forKey checks.
 */
export const modelRoutes: Route[] = [
  route(`POST ${PATH}/chat/completions`, complete, { anyone: true }),
  route(`POST ${PATH}/embeddings`, embeddings, { anyone: true }),
  route(`GET ${PATH}/models`, list, { anyone: true }),
]
