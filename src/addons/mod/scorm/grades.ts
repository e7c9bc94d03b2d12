/*
 * Turns the learner's tracked data into grades, in two stages. getAttemptGrade reduces the SCOs of
 * one attempt to a number by `grademethod`, and calculateScormGrade reduces the grades of several
 * attempts to one by `whatgrade`. There -1 stands for no grade, which formatGrade shows as a word
 * instead of a number.
 */
import type { Services } from '@/kernel/services'
import { roundToDecimals } from '@/core/util/numbers'
import { isDone } from './prerequisites'
import type { Scorm, UserData } from './types'

const [GRADESCOES, GRADEAVERAGE, GRADESUM] = [0, 2, 3]
const [HIGHESTATTEMPT, AVERAGEATTEMPT, FIRSTATTEMPT, LASTATTEMPT] = [0, 1, 2, 3]
/**
 * The position of a name is the stored number of its method, so the order must match the constants
 * above. Index 1, the highest grade, has no constant because getAttemptGrade falls through to it.
 */
const gradeMethods = ['gradescoes', 'gradehighest', 'gradeaverage', 'gradesum']
const attemptMethods = ['highestattempt', 'averageattempt', 'firstattempt', 'lastattempt']

type Grading = Pick<Scorm, 'grademethod' | 'whatgrade' | 'maxgrade' | 'maxattempt' | 'scormtype'>

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)

export function getAttemptGrade({ grademethod, scormtype }: Grading, data: UserData): number {
  const scos = Object.values(data).map(({ userdata }) => userdata)
  // A numeric score of 0 counts only when `scormtype` is 'sco': scores of 80 and 0 then average
  // 40, but otherwise 80. Empty scores become NaN and are dropped either way.
  const scores = scos
    .filter(({ score_raw: score }) => score || scormtype === 'sco')
    .map(({ score_raw: score }) => parseFloat(String(score)))
    .filter(Number.isFinite)
  if (grademethod === GRADESCOES) return scos.filter(({ status }) => isDone(status)).length
  // Without scores this gives 0, where the division would give NaN.
  if (grademethod === GRADEAVERAGE) return scores.length && sum(scores) / scores.length
  return grademethod === GRADESUM ? sum(scores) : Math.max(0, ...scores)
}

/** The overall grade from those of the online attempts, by number; -1 for none. */
export function calculateScormGrade({ whatgrade }: Grading, grades: Map<number, number>): number {
  if (!grades.size) return -1
  const all = [...grades.values()]
  if (whatgrade === FIRSTATTEMPT) return grades.get(1) ?? -1
  if (whatgrade === LASTATTEMPT) return grades.get(Math.max(...grades.keys())) ?? -1
  // Rounds to a whole number: 70 and 75 average 72.5, which gives 73.
  if (whatgrade === AVERAGEATTEMPT) return Math.round(sum(all) / all.length)
  return whatgrade === HIGHESTATTEMPT ? Math.max(0, ...all) : -1
}

export function formatGrade({ $qxLang: language }: Services, scorm: Grading, grade = -1): string {
  const { grademethod, maxgrade = 0 } = scorm
  if (grade === -1) return language.instant('qx.core.none')
  // A count of SCOs is no share of `maxgrade`, and a maximum of 0 cannot be divided by, so both
  // show the plain number. Otherwise 45 of 60 shows as 75 percent.
  if (grademethod === GRADESCOES || maxgrade <= 0) return String(grade)
  const percent = roundToDecimals((grade / maxgrade) * 100, 2)
  return language.instant('qx.core.percentagenumber', { $a: percent })
}

/** The language key of the grading method. */
export function getScormGradeMethod(scorm: Grading): string | undefined {
  const { maxattempt, grademethod, whatgrade } = scorm
  const name =
    maxattempt === 1 ? gradeMethods[Number(grademethod)] : attemptMethods[Number(whatgrade)]
  return name && `qxa.mod_scorm.${name}`
}
