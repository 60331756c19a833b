/** A cover is always 16:9, 1280 × 720, and never larger than the file that it was cut from. */

const WIDTH = 1280
const HEIGHT = 720
const RATIO = WIDTH / HEIGHT

export interface Size {
  width: number
  height: number
}
export interface Rect extends Size {
  x: number
  y: number
}

/** The whole picture in the middle of the stage, and the largest frame that it fills. */
export function layOutCrop(picture: Size, stage: Size): { shown: Rect; frame: Rect } {
  const scale = Math.min(stage.width / picture.width, stage.height / picture.height)
  const shown = centre({ width: picture.width * scale, height: picture.height * scale }, stage)
  const width = Math.min(shown.width, shown.height * RATIO)
  return { shown, frame: centre({ width, height: width / RATIO }, stage) }
}
const centre = ({ width, height }: Size, stage: Size): Rect => ({
  x: (stage.width - width) / 2,
  y: (stage.height - height) / 2,
  width,
  height,
})

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most)

/** The picture, moved and made larger around a point of the stage. It always fills the frame. */
export function movePicture(
  shown: Rect,
  frame: Rect,
  { by = { x: 0, y: 0 }, zoom = 1, around = { x: frame.x + frame.width / 2, y: frame.y + frame.height / 2 } },
): Rect {
  const least = Math.max(frame.width / shown.width, frame.height / shown.height)
  const factor = Math.max(zoom, least)
  const [width, height] = [shown.width * factor, shown.height * factor]
  return {
    width,
    height,
    x: clamp(around.x - (around.x - shown.x) * factor + by.x, frame.x + frame.width - width, frame.x),
    y: clamp(around.y - (around.y - shown.y) * factor + by.y, frame.y + frame.height - height, frame.y),
  }
}

/** What lies under the frame. */
export function drawCover(picture: HTMLImageElement, shown: Rect, frame: Rect): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement('canvas'), { width: WIDTH, height: HEIGHT })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('裁剪结果生成失败，请调整图片后重试')
  const scale = WIDTH / frame.width
  context.imageSmoothingQuality = 'high'
  // Else what is see-through would be black in a JPEG.
  context.fillStyle = '#fff'
  context.fillRect(0, 0, WIDTH, HEIGHT)
  context.drawImage(
    picture,
    (shown.x - frame.x) * scale,
    (shown.y - frame.y) * scale,
    shown.width * scale,
    shown.height * scale,
  )
  return canvas
}

type Encode = (type: string, quality: number) => Promise<Blob | null>
const OWN_LADDER = [0.86, 0.78, 0.7, 0.62, 0.54, 0.46, 0.38]
const JPEG_LADDER = [0.82, 0.72, 0.62, 0.52, 0.42, 0.32]
const JPEG = 'image/jpeg'
const coverTypeOf = ({ type }: { type: string }): string => (['image/png', 'image/webp'].includes(type) ? type : JPEG)

/** Each step gives up some quality. A PNG has none to give: it becomes a JPEG at once. */
export async function encodeCover(encode: Encode, { type, size }: { type: string; size: number }): Promise<Blob> {
  const own = coverTypeOf({ type })
  let blob = await encode(own, 0.92)
  if (!blob) throw new Error('裁剪结果生成失败，请调整图片后重试')
  const steps = [
    ...(own === 'image/png' ? [] : OWN_LADDER.map((quality) => [own, quality] as const)),
    ...JPEG_LADDER.map((quality) => [JPEG, quality] as const),
  ]
  for (const [kind, quality] of steps) {
    if (size === 0 || blob.size <= size) break
    blob = (await encode(kind, quality)) ?? blob
  }
  if (size > 0 && blob.size > size) throw new Error('裁剪后图片仍大于原图，请缩小图片范围或换一张图片')
  return blob
}

/** An encoder that does not know a type answers in another one. */
export const encoderOf =
  (canvas: HTMLCanvasElement): Encode =>
  (type, quality) =>
    new Promise((resolve) => {
      canvas.toBlob((blob) => resolve(blob?.type === type ? blob : null), type, quality)
    })

const EXTENSIONS: Record<string, string> = { 'image/png': '.png', 'image/webp': '.webp' }
export const nameCover = (name: string, type: string): string =>
  `${name.trim().replace(/\.[^.]+$/, '') || 'cover'}-16x9${EXTENSIONS[type] ?? '.jpg'}`
