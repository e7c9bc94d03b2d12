/*
 * Builds copies of submissions and whole statuses in which the files of the plug-ins' areas have
 * gone through `withTimes` with one time per owner. For a submission that is its `timemodified`,
 * for feedback the time of grading. Callers must go on with the returned object.
 */
import { withTimes } from '@/core/filepool/ids'
import { gradedAt } from './grades'
import type { LastAttempt, Plugin, SiteFile, Submission, SubmissionStatus } from './wire'

function withTime(time: number, plugins?: Plugin[]): Plugin[] | undefined {
  const inArea = (area: { files?: SiteFile[] }) => ({ ...area, files: withTimes(area.files, time) })
  return plugins?.map((plugin) => ({ ...plugin, fileareas: plugin.fileareas?.map(inArea) }))
}

export function withFileTimes(submission: Submission): Submission {
  return { ...submission, plugins: withTime(submission.timemodified, submission.plugins) }
}

/**
 * Serves the last attempt and the previous ones alike. A team's submission gets its own time, not
 * that of the member's submission.
 */
function inAttempt<A extends Pick<LastAttempt, 'submission' | 'teamsubmission'>>(attempt: A): A {
  const { submission, teamsubmission } = attempt
  return {
    ...attempt,
    submission: submission && withFileTimes(submission),
    teamsubmission: teamsubmission && withFileTimes(teamsubmission),
  }
}

export function withFileTimesOfAll(status: SubmissionStatus): SubmissionStatus {
  const { lastattempt, previousattempts, feedback } = status
  return {
    ...status,
    lastattempt: lastattempt && inAttempt(lastattempt),
    previousattempts: previousattempts?.map(inAttempt),
    feedback: feedback && { ...feedback, plugins: withTime(gradedAt(feedback), feedback.plugins) },
  }
}
