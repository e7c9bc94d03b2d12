/*
 * Offers the lookups by extension and MIME type, together with their translated descriptions, on
 * one object. The lookups are the plain functions of the `mime` module held as fields, while the
 * two description methods add the services that the constructor received.
 */
import type { Services } from '@/kernel/services'
import { getMimetypeDescription, getTranslatedGroupName, type DescribedFile } from './descriptions'
import * as types from './mime'

/** Answers what kind of file something is. */
export class FileKinds {
  /**
   * None of these functions uses `this`, so callers may detach them, for example to pass
   * `canBeEmbedded` to `map`.
   */
  readonly canBeEmbedded = types.canBeEmbedded
  readonly cleanExtension = types.cleanExtension
  readonly getExtension = types.getExtension
  readonly getExtensions = types.getExtensions
  readonly getExtensionType = types.getExtensionType
  readonly getFileExtension = types.getFileExtension
  readonly getFileIcon = types.getFileIcon
  readonly getFolderIcon = types.getFolderIcon
  readonly getGroupMimeInfo = types.getGroupMimeInfo
  readonly getMimeType = types.getMimeType
  readonly getMimetypeType = types.getMimetypeType
  readonly guessExtensionFromUrl = types.guessExtensionFromUrl
  readonly isExtensionInGroup = types.isExtensionInGroup
  readonly removeExtension = types.removeExtension

  constructor(protected readonly qx: Services) {}

  /**
   * Reads `this.qx`, so unlike the fields above it must be called on the instance.
   */
  getMimetypeDescription(file: DescribedFile, capitalise = false): string {
    return getMimetypeDescription(this.qx, file, capitalise)
  }

  getTranslatedGroupName(name: string): string {
    return getTranslatedGroupName(this.qx, name)
  }
}
