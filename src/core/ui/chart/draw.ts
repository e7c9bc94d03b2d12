import {
  ArcElement,
  BarController,
  BarElement,
  CategoryScale,
  Chart,
  DoughnutController,
  LinearScale,
  PieController,
  Tooltip,
} from 'chart.js'

Chart.register(ArcElement, BarElement, CategoryScale, LinearScale, Tooltip)
Chart.register(BarController, DoughnutController, PieController)

export type ChartKind = 'pie' | 'doughnut' | 'bar'

export interface ChartEntry {
  /** Plain text. */
  label: string
  value: number
  color: string
}

/** Draws on a canvas that fills its parent, until the result is destroyed. */
export function drawChart(
  canvas: HTMLCanvasElement,
  kind: ChartKind,
  entries: ChartEntry[],
  horizontal: boolean,
): { destroy(): void } {
  Chart.defaults.font.family = getComputedStyle(canvas).fontFamily
  // The legend names the bars, so their axis needs no labels, which would be cut short.
  const names = { ticks: { display: false }, grid: { display: false } }
  const counts = { beginAtZero: true, ticks: { precision: 0 } }
  const scales = horizontal ? { x: counts, y: names } : { x: names, y: counts }
  const data = entries.map(({ value }) => value)
  const backgroundColor = entries.map(({ color }) => color)
  return new Chart(canvas, {
    type: kind,
    data: { labels: entries.map(({ label }) => label), datasets: [{ data, backgroundColor }] },
    options: {
      animation: false,
      maintainAspectRatio: false,
      ...(kind === 'bar' && { indexAxis: horizontal ? 'y' : 'x', scales }),
    },
  })
}
