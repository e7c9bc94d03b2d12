/*
 * Pairs each built-in field type with the handler for its values and the component that shows it.
 * Types whose values work alike share a handler even where their components differ: a menu and a
 * text field both use `textHandler`.
 */
import type { Component } from 'vue'
import type { Services } from '@/kernel/services'
import { choicesHandler } from './choices'
import { createDateHandler } from './date'
import type { BuiltInType } from './delegate'
import { fileHandler, pictureHandler } from './files'
import { latlongHandler } from './latlong'
import { textHandler } from './text'
import { createTextareaHandler } from './textarea'
import type { FieldHandler } from './types'
import ChoicesField from './ui/ChoicesField.vue'
import DateField from './ui/DateField.vue'
import FileField from './ui/FileField.vue'
import LatlongField from './ui/LatlongField.vue'
import MenuField from './ui/MenuField.vue'
import PictureField from './ui/PictureField.vue'
import TextareaField from './ui/TextareaField.vue'
import TextField from './ui/TextField.vue'

/**
 * The `Record` type demands an entry for each `BuiltInType`, so a type added there without a pair
 * here fails to compile.
 */
export function createBuiltInTypes(qx: Services): Record<BuiltInType, [FieldHandler, Component]> {
  // Two handlers are created with `qx`; the date's, for instance, needs the site's time for its
  // starting value.
  return {
    checkbox: [choicesHandler, ChoicesField],
    date: [createDateHandler(qx), DateField],
    file: [fileHandler, FileField],
    latlong: [latlongHandler, LatlongField],
    menu: [textHandler, MenuField],
    multimenu: [choicesHandler, ChoicesField],
    number: [textHandler, TextField],
    picture: [pictureHandler, PictureField],
    radiobutton: [textHandler, MenuField],
    text: [textHandler, TextField],
    textarea: [createTextareaHandler(qx), TextareaField],
    url: [textHandler, TextField],
  }
}
