let latest = 0

/**
 * A logical clock: numbers the requests and invalidations of this page in the order in which they happen,
 * whatever the device's clock says. The first moment is 1.
 */
export function tick(): number {
  return ++latest
}
