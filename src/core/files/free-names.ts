/** Returns a function that hands out free names, numbered "(1)", "(2)" where needed. */
export function freeNames(taken: string[] = []): (wanted: string) => string {
  // Lower case, because the file systems of Windows and macOS ignore case.
  const used = new Set(taken.map((name) => name.toLowerCase()))
  return (wanted) => {
    const [, stem, extension] = wanted.match(/^(.+)(\.[^.]+)$/) ?? [wanted, wanted, '']
    let name = wanted
    for (let count = 1; used.has(name.toLowerCase()); count++) {
      name = `${stem}(${count})${extension}`
    }
    used.add(name.toLowerCase())
    return name
  }
}
