import { computed, ref } from 'vue'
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
  const { $qxGrades: grades, $qxLang: language, $qxSite: site, $qxText: texts } = useServices()
  const { params } = useView<ReportParams>()
  const courseid = Number(params.courseid || params.course?.id)
  const userid = Number(params.userid || site.getUserId())
  const errorText = ref<string>()

  function read() {
    return grades.getGradesTable(courseid, userid).catch((failure: unknown) => {
      const hasText = failure && typeof failure === 'string'
      errorText.value = hasText
        ? texts.plain(failure)
        : language.instant('qx.core.errorloadingcontent')
      return Promise.reject(failure)
    })
  }

  const {
    data: table,
    isLoaded,
    refresh,
  } = useScreenData(read, {
    shows: ['grades'],
    invalidate: () => grades.invalidateGradesTableData(courseid, userid),
  })
  const report = computed(() => table.value && reduceTable(table.value, language.shown))
  return {
    courseid,
    userid,
    report,
    isLoaded,
    refresh,
    /** Why there is no report. */
    errorText: computed(() => (report.value ? undefined : errorText.value)),
  }
}
