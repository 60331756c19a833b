/** Decoded, a photo takes up to 200 MB: one after the other. */
let turn: Promise<unknown> = Promise.resolve()

/** Only they take time to draw. */
export const isLargePicture = (bytes: number): boolean => bytes > 1024 * 1024
const SMALL = 256

async function shrink(file: Blob): Promise<ImageBitmap> {
  const bitmap = await createImageBitmap(file, { resizeHeight: SMALL, resizeQuality: 'medium' })
  if (bitmap.width >= SMALL / 2) return bitmap
  // Of a long screenshot it would be a strip that nobody can read.
  bitmap.close()
  return createImageBitmap(file, { resizeWidth: SMALL, resizeQuality: 'medium' })
}

/**
 * A copy for a place as small as a stamp; whoever asked gives its address back. The window waits until what it shows is drawn, and
 * six photos of a camera, drawn from the whole of them, held it so long that their uploads timed out.
 */
export async function drawSmall(address: string): Promise<string> {
  // At once: the address of a file that is being uploaded ends with its upload.
  const file = await (await fetch(address)).blob()
  const small = turn.then(() => shrink(file))
  turn = small.catch(() => undefined)
  const bitmap = await small
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height)
  // Handed over as it is, a phone's photo would lie on its side.
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
  bitmap.close()
  return URL.createObjectURL(await canvas.convertToBlob())
}

/**
 * For pictures that are about to go online: what cannot be drawn here would be a hole for everybody else. Names and types don't tell,
 * since a phone's photo may be called .png, and half a file begins like a whole one.
 */
export async function expectPicture(file: File): Promise<void> {
  // A drawing in SVG is no bitmap.
  if (!globalThis.createImageBitmap || /svg/i.test(file.type)) return
  const picture = turn.then(() => createImageBitmap(file)).then((bitmap) => bitmap.close())
  turn = picture.catch(() => undefined)
  await picture.catch(() => {
    throw new Error(`图片「${file.name}」无法显示，可能已损坏或格式不受支持，请换一张`)
  })
}
