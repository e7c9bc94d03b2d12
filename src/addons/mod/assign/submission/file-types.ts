import type { Services } from '@/kernel/services'
import { getExtensions, getGroupMimeInfo, getMimeType } from '@/core/files/mime'
import { uniqueArray } from '@/core/util/records'

interface AcceptedType {
  mimetypes: string[]
  /** Absent for a single extension. */
  name?: string
  extlist: string
}

/** Reads a list of MIME types, extensions and group names, such as "web_image, .pdf". */
export function parseFileTypes(qx: Services, list = '') {
  const pieces = list.split(/[,;]/).map((piece) => piece.trim())
  const typesInfo = pieces.filter(Boolean).map((piece) => parsePiece(qx, piece))
  return { typesInfo, mimetypes: uniqueArray(typesInfo.flatMap(({ mimetypes }) => mimetypes)) }
}

function parsePiece({ $qxFS: files }: Services, piece: string): AcceptedType {
  const join = (extensions: string[]) => extensions.map((extension) => `.${extension}`).join(' ')
  if (piece.includes('/')) {
    return {
      mimetypes: [piece],
      name: files.getMimetypeDescription(piece),
      extlist: join(getExtensions(piece)),
    }
  }
  if (piece.startsWith('.')) {
    const mimetype = getMimeType(piece)
    return { mimetypes: mimetype ? [mimetype] : [], extlist: piece }
  }
  const { mimetypes, extensions } = getGroupMimeInfo(piece)
  return { mimetypes, name: files.getTranslatedGroupName(piece), extlist: join(extensions) }
}
