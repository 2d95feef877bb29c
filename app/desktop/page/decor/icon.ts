/** The page's icon in several sizes, one after the other: width, height, then the pixels as ARGB. Empty without one. */
export async function drawIcon(): Promise<number[]> {
  const link = document.querySelector<HTMLLinkElement>('link[rel~=icon]')
  if (!link) return []
  const image = Object.assign(new Image(), { src: link.href })
  await image.decode()
  return [128, 48, 32, 16].flatMap((size) => {
    const canvas = new OffscreenCanvas(size, size).getContext('2d', { willReadFrequently: true })!
    canvas.drawImage(image, 0, 0, size, size)
    const rgba = new DataView(canvas.getImageData(0, 0, size, size).data.buffer)
    const argb = (i: number) => (rgba.getUint8(4 * i + 3) << 24) | (rgba.getUint32(4 * i) >>> 8)
    return [size, size, ...Array.from({ length: size * size }, (_, i) => argb(i))]
  })
}
