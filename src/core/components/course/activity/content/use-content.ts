import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useActivity, type ActivityParams } from '../use-activity'
import type { ContentService } from './service'
import type { ContentRecord } from './wire'

interface ContentOptions<T, D> {
  /** `refreshes` counts how often the user has refreshed the screen. */
  read(record: ContentRecord & Partial<T>, refreshes: number): Promise<D>
  /** The language key of the message for a failed load that has no text of its own. */
  failure: string
  /** `false` when opening the screen is not what counts as a view. */
  logsView?: boolean
}

/** `useActivity` for the index screen of an activity with a `ContentService`. */
export function useContent<T extends ContentRecord, D>(
  service: ContentService<T>,
  { read, failure, logsView = true }: ContentOptions<T, D>,
) {
  const { module, courseid: courseId } = useView<ActivityParams>().params
  let refreshes = 0

  /** Falls back on what the course module tells when the record cannot be read. */
  async function find() {
    const reading = service.describe(module, courseId)
    return (await reading.catch(ignore('read the record'))) ?? service.recordOf(module)
  }

  return useActivity({
    module,
    courseId,
    find,
    read: (record) => read(record, refreshes),
    invalidate() {
      refreshes++
      return service.invalidateContent(module.id, courseId)
    },
    logView: logsView ? () => service.logView(module.instance) : undefined,
    failure,
    retry: 'never',
  })
}
