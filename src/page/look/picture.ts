/** Decoded, a photo takes up to 200 MB: one after the other. */
let turn: Promise<unknown> = Promise.resolve()

/**
 * For pictures that are about to go online: what cannot be drawn here would be a hole for everybody else. Names and types don't tell,
 * since a phone's photo may be called .png, and half a file begins like a whole one.
 */
export async function expectPicture(file: File): Promise<void> {
  // A drawing in SVG is no bitmap.
  if (!globalThis.createImageBitmap || /svg/i.test(file.type)) return
  const picture = turn.then(() => createImageBitmap(file)).then((bitmap) => bitmap.close())
  turn = picture.catch(() => undefined)
  await picture.catch(() => { throw new Error(`图片「${file.name}」无法显示，可能已损坏或格式不受支持，请换一张`) })
}
