/*
 * Lists the badges issued to a user, newest first, optionally for a single course. A badge holds
 * its issue times by user id, and that map both selects the badges and supplies their dates.
 */
import { createHash } from 'node:crypto'
import { badgeImage } from '../content/badges.ts'
import { fileUrl } from '../files/files.ts'
import { int, optional } from '../parameters.ts'
import { findUser } from '../records.ts'
import { Refusal } from '../refusal.ts'
import { define, type Functions } from './define.ts'

export const badgeFunctions: Functions = {
  core_badges_get_user_badges: define(
    { userid: optional(int, 0), courseid: optional(int, 0) },
    ({ site, state, user }, asked) => {
      // The site setting is checked first, so a switched-off feature is refused whatever user is
      // asked for.
      if (!state.settings.advancedfeatures.enablebadges) {
        throw new Refusal('badgesdisabled', 'Badges are switched off on this site.')
      }
      // A user id of 0, the default, means the caller.
      const userid = findUser(state, asked.userid || user.id).id
      const badges = state.badges
        .filter(({ issued }) => issued[userid])
        .filter(({ courseid }) => !asked.courseid || courseid === asked.courseid)
        .map((badge) => {
          // The hash is built from badge and user id alone, so it is the same on each call. The
          // expiry adds whole days in seconds, 30 days being 2592000; a badge without validDays
          // gets null.
          const { id, name, description, issuername, issuercontact, courseid, validDays } = badge
          const dateissued = badge.issued[userid]
          return {
            id,
            name,
            description,
            issuername,
            issuercontact,
            courseid: courseid ?? null,
            uniquehash: createHash('sha1').update(`${id}:${userid}`).digest('hex'),
            badgeurl: fileUrl(site, badgeImage(badge)),
            dateissued,
            dateexpire: validDays ? dateissued + validDays * 86400 : null,
          }
        })
      return { badges: badges.sort((a, b) => b.dateissued - a.dateissued), warnings: [] }
    },
  ),
}
