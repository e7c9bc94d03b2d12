import logo from '@/theme/logo.svg'

const size = 128

/** The logo as a PNG data URL; system notifications do not render SVG. */
export async function drawNotificationIcon(): Promise<string> {
  const image = new Image()
  image.src = logo
  await image.decode()
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = size
  canvas.getContext('2d')?.drawImage(image, 0, 0, size, size)
  return canvas.toDataURL()
}
