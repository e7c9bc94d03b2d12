import logo from '@/theme/logo.svg'

const size = 128

/** The application's logo as pixels: systems draw nothing else beside a notification. */
export async function drawNotificationIcon(): Promise<string> {
  const image = new Image()
  image.src = logo
  await image.decode()
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = size
  canvas.getContext('2d')?.drawImage(image, 0, 0, size, size)
  return canvas.toDataURL()
}
