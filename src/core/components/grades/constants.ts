export const qxCoreGradeTypeNone = 0
export const qxCoreGradeTypeValue = 1
export const qxCoreGradeTypeScale = 2
export const qxCoreGradeTypeText = 3
