/** Something that has to keep within a limit, and what it comes to here and now. */
export interface Benchmark {
  name: string
  limit: number
  /** What the number is. */
  unit: string
  measure(): Promise<number>
}

/**
 * How many times as long one way takes as another. They take turns, so that what else the machine does
 * strikes both, and the middle of many turns counts.
 */
export async function compareTimes(
  measured: () => Promise<unknown>,
  bare: () => Promise<unknown>,
  turns = 11,
): Promise<number> {
  await measured()
  await bare()
  const ratios: number[] = []
  for (let turn = 0; turn < turns; turn++) {
    const times = [0, 0]
    // Whoever goes second finds a warmer machine.
    for (const which of turn % 2 ? [0, 1] : [1, 0]) {
      const started = performance.now()
      await (which ? bare : measured)()
      times[which] = performance.now() - started
    }
    ratios.push(times[0] / times[1])
  }
  return ratios.sort((a, b) => a - b)[turns >> 1]
}
