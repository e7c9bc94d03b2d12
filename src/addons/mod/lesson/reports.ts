/*
 * Formats the figures of lesson reports as text in the user's language: percentages, the label of
 * a retake, and the statistics of an overview. It reads no data itself and works on the records it
 * is given.
 */
import type { Services } from '@/kernel/services'
import { dayjs } from '@/core/util/dates'
import { roundToDecimals } from '@/core/util/numbers'
import type { RetakesOverview, RetakeSummary } from './wire'

export function formatPercent({ $qxLang: language }: Services, percent: number): string {
  return language.instant('qx.core.percentagenumber', { $a: roundToDecimals(percent, 2) })
}

export function getRetakeLabel(qx: Services, retake: RetakeSummary): string {
  const { grade, timestart = 0 } = retake
  // Either a grade or an end time is enough. A retake that has an end but no grade is labelled
  // with 0 percent, not as incomplete.
  const isFinished = (grade !== null && grade !== undefined) || !!retake.end
  return qx.$qxLang.instant('qxa.mod_lesson.retakelabelshort', {
    retake: retake.try + 1,
    grade: isFinished
      ? formatPercent(qx, grade ?? 0)
      : qx.$qxLang.instant('qxa.mod_lesson.notcompleted'),
    timestart: timestart ? dayjs.unix(timestart).format('LLL') : '',
  })
}

/** The scores and the times of an overview, by the name of their label. Undefined: not completed. */
export function statisticsOf(qx: Services, overview: RetakesOverview) {
  // The average time arrives as a total, which is divided by the number of attempts: 605 seconds
  // over 4 attempts give 151. With 0 attempts both averages are undefined, which also avoids
  // dividing by zero.
  const { numofattempts: count, avetime } = overview
  const score = (percent: number | null) =>
    percent === null ? undefined : formatPercent(qx, percent)
  const time = (seconds: number | null) =>
    seconds === null ? undefined : qx.$qxUtil.formatTimeInstant(seconds)
  return {
    ...(overview.lessonscored && {
      averagescore: score(count ? overview.avescore : null),
      highscore: score(overview.highscore),
      lowscore: score(overview.lowscore),
    }),
    averagetime: time(count && avetime !== null ? Math.floor(avetime / count) : null),
    hightime: time(overview.hightime),
    lowtime: time(overview.lowtime),
  }
}
