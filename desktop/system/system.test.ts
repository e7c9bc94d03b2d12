import { mkdirSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { Folder } from '../files/folder.ts'
import { System } from './system.ts'
import { questionMark, temporaryFolder } from '../testing/temporary-folder.ts'

async function setUp(launch = vi.fn(async (..._command: string[]) => true)) {
  const root = await temporaryFolder()
  return { root, launch, system: new System(new Folder(root), 'variruzududa', launch, 'linux') }
}

test.each([`100% #1 what${questionMark}.pdf`, 'Ünï cödé.pdf', '-e.pdf', 'a%20b.pdf'])(
  'opens %s, however its address is written',
  async (name) => {
    const { root, launch, system } = await setUp()
    writeFileSync(root + name, '')
    const address = pathToFileURL(root + name).href
    for (const item of [name, root + name, `file://${root}${name}`, address]) {
      launch.mockClear()
      expect(await system.openItem(item)).toBe(true)
      const copy = pathToFileURL(`${root}opened/${name}`).href
      expect(launch.mock.calls).toEqual([['xdg-open', copy]])
    }
  },
)

test('what a program writes into an opened file, or beside it, is never replaced or deleted', async () => {
  const { root, launch, system } = await setUp()
  const original = `${root}Worksheet_${'0a'.repeat(16)}.docx`
  const open = async (content: string) => {
    writeFileSync(original, content)
    await system.openItem(original)
    const copy = fileURLToPath(launch.mock.lastCall?.[1] ?? '')
    expect(readFileSync(copy, 'utf8')).toBe(content)
    expect(statSync(copy).mode & 0o222).toBe(0)
    return copy
  }
  const files = () => readdirSync(`${root}opened`).filter((name) => !name.startsWith('.'))

  const first = await open('Questions')
  expect(first).toBe(`${root}opened/Worksheet.docx`)
  rmSync(first)
  writeFileSync(first, 'Questions and answers')
  writeFileSync(`${root}opened/Essay.docx`, 'Mine')
  await open('Questions')
  await open('New questions')
  await system.openItem(original)
  expect(files()).toHaveLength(4)

  rmSync(original)
  await system.cleanUp()
  expect(files()).toEqual(['Essay.docx', 'Worksheet.docx'])
  expect(readFileSync(first, 'utf8')).toBe('Questions and answers')
})

test('the copies of a folder’s files go with it, unless they were changed', async () => {
  const { root, launch, system } = await setUp()
  for (const name of ['ann/a.pdf', 'ann/b.odt', 'anna/c.pdf']) {
    mkdirSync(dirname(root + name), { recursive: true })
    writeFileSync(root + name, name)
    await system.openItem(name)
  }
  const [, second] = launch.mock.calls.map(([, address]) => fileURLToPath(address))
  rmSync(second)
  writeFileSync(second, 'Mine')
  rmSync(`${root}ann`, { recursive: true })
  await system.discardCopies('ann')
  expect(readdirSync(`${root}opened`).sort()).toEqual(['.copies', 'b.odt', 'c.pdf'])
})

test('a copy that cannot be listed, as on a full disk, opens all the same', async () => {
  const { root, launch, system } = await setUp()
  writeFileSync(`${root}a.pdf`, '')
  mkdirSync(`${root}opened/.copies`, { recursive: true })
  expect(await system.openItem('a.pdf')).toBe(true)
  expect(launch).toHaveBeenCalledOnce()
})

test('shows a file in its folder when nothing opens it', async () => {
  const { root, launch, system } = await setUp()
  writeFileSync(`${root}a.odt`, '')
  launch.mockResolvedValueOnce(false)
  expect(await system.openItem('a.odt')).toBe(true)
  expect(launch.mock.calls.map(([command]) => command)).toEqual(['xdg-open', 'gdbus'])
  launch.mockResolvedValue(false)
  expect(await system.openItem('a.odt')).toBe(false)
})

const notDocuments = 'a.pdf.EXE a.pyw a.msix a.xll a.iso a.wsc a.rdp a.deb a.docm pdf'.split(' ')

test.each(notDocuments)('shows %s in its folder instead of opening it', async (name) => {
  const { root, launch, system } = await setUp()
  writeFileSync(root + name, '')
  expect(await system.openItem(name)).toBe(true)
  expect(launch.mock.calls.map(([command]) => command)).toEqual(['gdbus'])
})

test('opens nothing outside the application’s folder, and nothing that is missing', async () => {
  const { launch, system } = await setUp()
  for (const item of ['/etc/hostname', 'file:///etc/hostname', '../x', 'missing.pdf']) {
    expect(await system.openItem(item)).toBe(false)
    expect(await system.showInFolder(item)).toBe(false)
  }
  expect(launch).not.toHaveBeenCalled()
})

test.each([
  ['https://site.example/a b', 'https://site.example/a%20b'],
  ['mailto:teacher@site.example', 'mailto:teacher@site.example'],
  ['ftp://site.example/a', 'ftp://site.example/a'],
  ['variruzududa://link=1', 'variruzududa://link=1'],
  ['file:///etc/hostname', undefined],
  ['javascript:alert(1)', undefined],
  ['ms-settings:x', undefined],
  ['no address', undefined],
])('hands %s to the system: %s', async (url, opened) => {
  const { launch, system } = await setUp()
  expect(await system.openExternal(url)).toBe(!!opened)
  expect(launch.mock.calls).toEqual(opened ? [['xdg-open', opened]] : [])
})
