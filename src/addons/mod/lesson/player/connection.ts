import { ignore, logFailure } from '@/kernel/log'
import type { Reading } from '@/core/components/course/activity/service'
import type { Site } from '@/core/sites/site'
import { isRefusal } from '@/core/util/failures'

/** Whether a retake is played on the site or on the device. */
export class Connection {
  constructor(
    private readonly site: Pick<Site, 'isSilentDuring' | 'unlessSilent'>,
    public isOffline: boolean,
    /** Whether the device may take over when the site cannot be reached. */
    public mayFallBack: boolean,
  ) {}

  get cache(): Reading['cache'] {
    return this.isOffline ? 'any-age' : 'never'
  }

  /** Does a step on the site; when that cannot be reached, this and all later steps on the device. */
  async #either<T>(online: () => Promise<T>, offline: () => Promise<T>): Promise<T> {
    if (this.isOffline) return offline()
    try {
      return await online()
    } catch (error) {
      if (!this.mayFallBack || isRefusal(error)) throw error
      logFailure('The retake goes on without the site', error)
      this.isOffline = true
      return offline().catch((failure) => {
        // The device cannot do this step, as it lacks data. So the next try goes to the site again.
        this.isOffline = false
        throw failure
      })
    }
  }

  /**
   * Does a step that changes the site. If the site falls silent, the device does the step instead, and
   * `hasLeft` turns true: `send` must then leave the stored step to the next synchronisation.
   */
  write<T>(send: (hasLeft: () => boolean) => Promise<T>, offline: () => Promise<T>): Promise<T> {
    return this.#either(async () => {
      let isLeft = false
      const sending = send(() => isLeft)
      if (!this.mayFallBack || !(await this.site.isSilentDuring(sending))) return sending
      isLeft = true
      sending.catch(ignore('end a step on a silent site'))
      return Promise.reject()
    }, offline)
  }

  /** A step that only reads. It does not wait for a silent site either. */
  read<T>(
    read: (how: Reading) => Promise<T>,
    offline = () => read({ cache: this.cache }),
  ): Promise<T> {
    return this.#either(async () => {
      const answer = read({ cache: this.cache })
      if (!this.mayFallBack) return answer
      const inTime = await this.site.unlessSilent(answer)
      return inTime ? inTime.data : Promise.reject()
    }, offline)
  }
}
