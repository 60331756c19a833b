import { encode } from 'uqr'

/**
 * A QR code as an address that an image element can show, error correction M. `border` is the quiet zone in modules.
 * Fails when the content is too long for any QR code.
 */
export function buildQrCodeDataUrl(content: string, { width = 320, border = 1 } = {}): string {
  const { data, size } = encode(content, { ecc: 'M', border })
  const bars = data.flatMap((row, y) =>
    [
      ...row
        .map((dark) => (dark ? '#' : ' '))
        .join('')
        .matchAll(/#+/g),
    ].map(({ 0: bar, index }) => `M${index} ${y}h${bar.length}v1h-${bar.length}z`),
  )
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${width}" viewBox="0 0 ${size} ${size}" shape-rendering="crispEdges">` +
    `<path fill="#fff" d="M0 0h${size}v${size}H0z"/><path d="${bars.join('')}"/></svg>`
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}
