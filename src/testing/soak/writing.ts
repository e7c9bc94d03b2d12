import type { Attachment } from '@/core/files/attachments'
import { toPlainText } from '@/core/text/markup'
import type { User } from './kind'

/* New versions of a text and of its files, among them those that are hard to tell from the old. */

/** A new version of a text, with `mark` in its markup. Half the time, the words stay the same. */
export function reviseText(
  user: Pick<User, 'random' | 'words'>,
  mark: string,
  before = '',
): string {
  const words = (user.random.chance(0.5) && toPlainText(before).trim()) || user.words()
  return `<p title="${mark}">${words}</p>`
}

/** Keeps, drops and adds files, and swaps some for others of the same name. */
export async function reviseFiles(
  { random, pickFiles, pickNamesake }: Pick<User, 'random' | 'pickFiles' | 'pickNamesake'>,
  before: Attachment[],
  max: number,
): Promise<Attachment[]> {
  const files: Attachment[] = []
  for (const file of before) {
    const fate = random.weighted({ keep: 3, swap: 2, drop: 1 })
    if (fate === 'keep') files.push(file)
    if (fate === 'swap') files.push(await pickNamesake(file))
  }
  const isAdding = !before.length || random.chance(0.3)
  return isAdding ? [...files, ...(await pickFiles(max - files.length))] : files
}
