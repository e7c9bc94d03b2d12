import type { Module } from '@/kernel/module'
import { DescriptionType } from './description'
import { DdimageortextType, DdmarkerType, DdwtosType } from './drag-and-drop'
import { DdimageortextRender } from './drag/image-renderer'
import { DdmarkerRender } from './drag/marker-renderer'
import { DdwtosRender } from './drag/text-renderer'
import { EssayType } from './essay'
import { GapSelectType } from './gapselect'
import { MatchType, RandomSaMatchType } from './match'
import { MultianswerType } from './multianswer'
import { CalculatedMultiType, MultichoiceType, TruefalseType } from './multichoice'
import { CalculatedSimpleType, CalculatedType, NumericalType } from './numerical'
import { ShortAnswerType } from './shortanswer'
import { defineQuestionType } from './type'

/** The built-in question types, an add-on each. */
export const questionTypes: Module[] = [
  defineQuestionType('calculated', '$qxaQtypeCalculatedHandler', CalculatedType),
  defineQuestionType('calculatedmulti', '$qxaQtypeCalculatedMultiHandler', CalculatedMultiType),
  defineQuestionType('calculatedsimple', '$qxaQtypeCalculatedSimpleHandler', CalculatedSimpleType),
  defineQuestionType('ddimageortext', '$qxaQtypeDdimageortextHandler', DdimageortextType, {
    $qxaQtypeDdimageortextRender: DdimageortextRender,
  }),
  defineQuestionType('ddmarker', '$qxaQtypeDdmarkerHandler', DdmarkerType, {
    $qxaQtypeDdmarkerRender: DdmarkerRender,
  }),
  defineQuestionType('ddwtos', '$qxaQtypeDdwtosHandler', DdwtosType, {
    $qxaQtypeDdwtosRender: DdwtosRender,
  }),
  defineQuestionType('description', '$qxaQtypeDescriptionHandler', DescriptionType),
  defineQuestionType('essay', '$qxaQtypeEssayHandler', EssayType),
  defineQuestionType('gapselect', '$qxaQtypeGapSelectHandler', GapSelectType),
  defineQuestionType('match', '$qxaQtypeMatchHandler', MatchType),
  defineQuestionType('multianswer', '$qxaQtypeMultianswerHandler', MultianswerType),
  defineQuestionType('multichoice', '$qxaQtypeMultichoiceHandler', MultichoiceType),
  defineQuestionType('numerical', '$qxaQtypeNumericalHandler', NumericalType),
  defineQuestionType('randomsamatch', '$qxaQtypeRandomSaMatchHandler', RandomSaMatchType),
  defineQuestionType('shortanswer', '$qxaQtypeShortAnswerHandler', ShortAnswerType),
  defineQuestionType('truefalse', '$qxaQtypeTruefalseHandler', TruefalseType),
]
