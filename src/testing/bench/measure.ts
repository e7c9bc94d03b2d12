type Work = () => Promise<unknown>

/** The milliseconds that some work takes. */
export async function time(work: Work): Promise<number> {
  const started = performance.now()
  await work()
  return performance.now() - started
}

export function median(figures: number[]): number {
  return figures.toSorted((a, b) => a - b)[figures.length >> 1]
}

/**
 * The median ratio of two figures, after a warm-up. The two sides are interleaved, in alternating
 * order, so that other load on the machine and warm caches affect both alike.
 */
export async function compareFigures(
  measured: () => Promise<number>,
  baseline: () => Promise<number>,
  rounds = 11,
): Promise<number> {
  await measured()
  await baseline()
  const ratios: number[] = []
  for (let round = 0; round < rounds; round++) {
    const before = round % 2 ? await baseline() : undefined
    ratios.push((await measured()) / (before ?? (await baseline())))
  }
  return median(ratios)
}

/** How many times as long some work takes as its baseline. */
export function compareTimes(measured: Work, baseline: Work, rounds?: number): Promise<number> {
  return compareFigures(
    () => time(measured),
    () => time(baseline),
    rounds,
  )
}
