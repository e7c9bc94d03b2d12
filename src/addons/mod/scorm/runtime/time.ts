/** Adds two times of the form "0001:30:00.50". */
export function addTime(first: string, second: string): string {
  const sum = toHundredths(first) + toHundredths(second)
  const pad = (part: number) => String(Math.floor(part)).padStart(2, '0')
  const time = [sum / 360000, (sum / 6000) % 60, (sum / 100) % 60].map(pad).join(':')
  return sum % 100 ? `${time}.${pad(sum % 100)}` : time
}

/** A time in hundredths of a second. As on the site, the fraction of "1.5" counts as five of them. */
function toHundredths(time: string): number {
  const [hours = 0, minutes = 0, seconds = 0, fraction = 0] = time.split(/[:.]/).map(Number)
  return ((hours * 60 + minutes) * 60 + seconds) * 100 + fraction || 0
}
