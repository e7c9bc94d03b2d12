/**
 * Holds zero as a grade type, which a truthiness test treats as absent.
 */
export const qxCoreGradeTypeNone = 0
