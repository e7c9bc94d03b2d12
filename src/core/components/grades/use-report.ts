/*
 * Loads the report for the course and user in the view's parameters and hands it to the screen
 * reduced to one language.
 */
import { computed } from 'vue'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useScreenData } from '@/core/ui/page/screen-data'
import { reduceTable } from './format'

interface ReportParams {
  course?: { id: number } | null
  courseid?: number | string | null
  userid?: number | string | null
}

/** The grade report that a screen was opened for. */
export function useReport() {
  const { $qxGrades: grades, $qxLang: language, $qxSite: site } = useServices()
  const { params } = useView<ReportParams>()
  // Text such as "7" becomes 7; with neither parameter the result is NaN.
  const courseid = Number(params.courseid || params.course?.id)
  const userid = Number(params.userid || site.getUserId())
  const {
    data: table,
    isLoaded,
    refresh,
    retry,
  } = useScreenData(() => grades.getGradesTable(courseid, userid), {
    shows: ['grades'],
    // Uses the same ids as the read above, so a refresh drops exactly the cached answer that it
    // shows.
    invalidate: () => grades.invalidateGradesTableData(courseid, userid),
  })
  const report = computed(() => table.value && reduceTable(table.value, language.shown))
  return { courseid, userid, report, isLoaded, refresh, retry }
}
