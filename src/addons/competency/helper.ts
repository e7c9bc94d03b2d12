import type { Services } from '@/kernel/services'
import type { User } from '@/core/components/user/wire'

/** Somebody else whose competencies are shown. `profileimageurl` is true without a picture. */
export type ShownUser = Omit<User, 'profileimageurl'> & { profileimageurl: string | true }

export class CompetencyHelper {
  constructor(private readonly qx: Services) {}

  isOtherUser(userId?: number | string | false): boolean {
    return !!Number(userId) && Number(userId) !== this.qx.$qxSite.getUserId()
  }

  /** The profile of another user. Resolves to false for the signed-in user, and without an id. */
  async getProfile(userId?: number | string | false): Promise<ShownUser | false> {
    if (!this.isOtherUser(userId)) return false
    const user = await this.qx.$qxUser.getProfile(Number(userId), undefined, true)
    return { ...user, profileimageurl: user.profileimageurl || true }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaCompetencyHelper: CompetencyHelper
  }
}
