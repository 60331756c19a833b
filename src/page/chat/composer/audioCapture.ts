/** The microphone as the speech service wants it: blocks of 16-bit samples, 16,000 of them a second. */

const VOICE_ASR_TARGET_SAMPLE_RATE = 16_000
const BLOCK_FRAMES = 4096

/** Blends neighbouring samples. Speech needs no more, and it works in both directions. */
export function resampleFloat32Buffer(input: Float32Array, inputRate: number, outputRate: number): Float32Array {
  const ratio = (inputRate || outputRate) / outputRate
  if (input.length === 0 || ratio === 1) return input.slice()
  const output = new Float32Array(Math.max(1, Math.floor(input.length / ratio)))
  for (let index = 0; index < output.length; index += 1) {
    const place = index * ratio
    const before = Math.floor(place)
    const [sample, next] = [input[before]!, input[Math.min(before + 1, input.length - 1)]!]
    output[index] = sample + (next - sample) * (place - before)
  }
  return output
}

export function encodePcm16(samples: Float32Array): Uint8Array {
  const bytes = new DataView(new ArrayBuffer(samples.length * 2))
  samples.forEach((sample, index) => {
    const level = Math.min(Math.max(sample || 0, -1), 1)
    bytes.setInt16(index * 2, Math.trunc(level * (level < 0 ? 32_768 : 32_767)), true)
  })
  return new Uint8Array(bytes.buffer)
}

/** Runs beside the page, so a busy page loses no sound. It gets 128 frames at a time, and its own output stays silent. */
const COLLECTOR = `registerProcessor('quelvar-blocks', class extends AudioWorkletProcessor {
  block = new Float32Array(${BLOCK_FRAMES})
  filled = 0
  process([[channel]]) {
    if (!channel) return true
    for (const sample of channel) {
      this.block[this.filled++] = sample
      if (this.filled < this.block.length) continue
      this.port.postMessage(this.block, [this.block.buffer])
      this.block = new Float32Array(${BLOCK_FRAMES})
      this.filled = 0
    }
    return true
  }
})`

/** By the name of what the browser throws; its own words are English. */
const MICROPHONE_TROUBLE: Readonly<Record<string, string>> = {
  NotFoundError: '没有找到麦克风，请接上麦克风后重试',
  NotReadableError: '麦克风无法使用，可能正被其他程序占用',
}

async function openMicrophone(): Promise<MediaStream> {
  if (!navigator.mediaDevices) throw new Error('当前环境不支持音频录制')
  try {
    return await navigator.mediaDevices.getUserMedia({
      audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true },
      video: false,
    })
  } catch (error) {
    const { name = '', message = String(error) } = error instanceof Error ? error : {}
    const isRefused = /permission|denied|notallowed/i.test(`${name} ${message}`)
    throw new Error(
      isRefused
        ? '麦克风权限未授权，无法开始语音输入'
        : MICROPHONE_TROUBLE[name] || message.trim() || '麦克风录制启动失败',
      { cause: error },
    )
  }
}

export interface VoiceCapture {
  stop(): void
}

export async function createVoiceAudioCapture(onBlock: (audio: Uint8Array) => void): Promise<VoiceCapture> {
  const stream = await openMicrophone()
  let context: AudioContext | undefined
  const stop = () => {
    for (const track of stream.getTracks()) track.stop()
    context?.close().catch(() => undefined)
  }
  try {
    if (stream.getAudioTracks().length === 0) throw new Error('没有获取到麦克风音频')
    if (typeof AudioContext === 'undefined' || typeof AudioWorkletNode === 'undefined')
      throw new Error('当前环境不支持音频处理')
    const { sampleRate, audioWorklet, destination } = (context = new AudioContext())
    const address = URL.createObjectURL(new Blob([COLLECTOR], { type: 'text/javascript' }))
    await audioWorklet.addModule(address).finally(() => URL.revokeObjectURL(address))
    if (context.state === 'suspended') await context.resume()
    const collector = new AudioWorkletNode(context, 'quelvar-blocks', { channelCount: 1, channelCountMode: 'explicit' })
    collector.port.addEventListener('message', ({ data }: MessageEvent<Float32Array>) =>
      onBlock(encodePcm16(resampleFloat32Buffer(data, sampleRate, VOICE_ASR_TARGET_SAMPLE_RATE))),
    )
    collector.port.start()
    // Only what leads to an output is processed at all.
    context.createMediaStreamSource(stream).connect(collector).connect(destination)
    return { stop }
  } catch (error) {
    stop()
    throw error
  }
}
