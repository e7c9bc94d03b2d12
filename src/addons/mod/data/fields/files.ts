/*
 * Handles the fields that hold a file, with one factory for both the file and the picture type.
 * The factory is given a way to find the saved file, and getFieldEditFiles chooses between that
 * file and the form's list for both sending and comparing. The picture handler wraps the result
 * and adds the alternative text, which is kept in `content1`.
 */
import {
  attachmentKey,
  filenameOfLocal,
  isOnlineAttachment,
  type Attachment,
} from '@/core/files/attachments'
import type { Field } from '../wire'
import { inputName, requires, searchByText, textOf, toSend } from './inputs'
import type { Content, FieldHandler, Inputs } from './types'

function nameOf(file: Attachment): string {
  return isOnlineAttachment(file) ? file.filename : filenameOfLocal(file)
}

/** The image of a picture field. The site keeps a thumbnail beside it. */
export function findImage(value?: Content, prefersThumbnail = false): Attachment | undefined {
  const named = (name?: string | null) => value?.files?.find((file) => nameOf(file) === name)
  // For the content "a.png" this looks for "thumb_a.png" first and falls back to "a.png".
  return (prefersThumbnail ? named(`thumb_${value?.content}`) : undefined) ?? named(value?.content)
}

/** The handler of a field with one file, which `findFile` takes from the field's content. */
function handlerFor(findFile: (original?: Content) => Attachment | undefined) {
  function getFieldEditFiles(field: Field, inputs: Inputs, original?: Content): Attachment[] {
    const input = inputs[inputName(field, 'file')]
    // A list from the form wins even if it is empty: that is how a removed file differs from a
    // form without a list, which keeps the saved one.
    if (typeof input === 'object' && Array.isArray(input.files)) return input.files
    const file = findFile(original)
    return file ? [file] : []
  }
  return {
    getFieldSearchData: searchByText,
    getFieldEditFiles,
    getFieldEditData(field, inputs, original) {
      const files = getFieldEditFiles(field, inputs, original)
      return toSend([{ fieldid: field.id, subfield: 'file', files }], original)
    },
    hasFieldDataChanged(field, inputs, original) {
      // Empty inputs yield the saved file, so both sides are read by the same rule.
      const keysIn = (form: Inputs) => getFieldEditFiles(field, form, original).map(attachmentKey)
      return keysIn(inputs).join() !== keysIn({}).join()
    },
    getFieldsNotifications: requires('file'),
    overrideData(original, values, [file]) {
      if (file) return { ...original, content: nameOf(file), files: [file] }
      // No file but a "file" value means that it was removed; without that value the edit did not
      // touch it.
      return 'file' in values ? { ...original, content: '', files: [] } : original
    },
  } satisfies FieldHandler
}

/**
 * Takes the first file whatever its name, while a picture has to match by name because of its
 * thumbnail.
 */
export const fileHandler: FieldHandler = handlerFor((original) => original?.files?.[0])

const imageHandler = handlerFor(findImage)
const altTextOf = (field: Field, inputs: Inputs) => textOf(inputs, inputName(field, 'alttext'))

export const pictureHandler: FieldHandler = {
  ...imageHandler,
  getFieldEditData(field, inputs, original) {
    const altText = { fieldid: field.id, subfield: 'alttext', value: altTextOf(field, inputs) }
    // Needs no await: `satisfies` keeps the factory's exact type, in which this method is
    // synchronous.
    const image = imageHandler.getFieldEditData(field, inputs, original) || []
    // Each part is filtered by itself, so a new entry with only an alternative text sends just
    // that.
    return [...image, ...(toSend([altText], original) || [])]
  },
  hasFieldDataChanged: (field, inputs, original) =>
    altTextOf(field, inputs) !== (original?.content1 ?? '') ||
    imageHandler.hasFieldDataChanged(field, inputs, original),
  // A missing "alttext" empties `content1`. This loses nothing, as toSend leaves it out only if
  // the original had no text there.
  overrideData: (original, values, files) => ({
    ...imageHandler.overrideData(original, values, files),
    content1: String(values.alttext ?? ''),
  }),
}
