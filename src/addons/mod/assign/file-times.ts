import { gradedAt } from './grades'
import type { LastAttempt, Plugin, SiteFile, Submission, SubmissionStatus } from './wire'

/*
 * Some sites do not say when a file was changed. Then the time of its submission or feedback stands in:
 * without a newer time, a downloaded file counts as current, even if another has replaced it on the site.
 */

function withTime(time: number, plugins?: Plugin[]): Plugin[] | undefined {
  const complete = (file: SiteFile) => ({ ...file, timemodified: file.timemodified || time })
  const inArea = (area: { files?: SiteFile[] }) => ({ ...area, files: area.files?.map(complete) })
  return plugins?.map((plugin) => ({ ...plugin, fileareas: plugin.fileareas?.map(inArea) }))
}

export function withFileTimes(submission: Submission): Submission {
  return { ...submission, plugins: withTime(submission.timemodified, submission.plugins) }
}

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
