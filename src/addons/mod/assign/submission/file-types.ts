import type { Services } from '@/kernel/services'
import { getExtensions, getGroupMimeInfo, getMimeType } from '@/core/files/mime'
import { uniqueArray } from '@/core/util/records'

interface AcceptedType {
  mimetypes: string[]
  /** Absent for a single extension. */
  name?: string
  /** The extensions, separated by spaces. */
  extlist: string
}

/** Reads a list of MIME types, extensions and group names, such as "web_image, .pdf". */
export function parseFileTypes(qx: Services, list = '') {
  const pieces = list.split(/[,;]/).map((piece) => piece.trim())
  const typesInfo = pieces.filter(Boolean).map((piece) => parsePiece(qx, piece))
  const mimetypes = typesInfo.flatMap((type) => type.mimetypes)
  // Systems lack some MIME types, or have others of their own, so the extensions count too.
  const extensions = typesInfo.flatMap(({ extlist }) => extlist.toLowerCase().match(/\S+/g) ?? [])
  // A list of which no MIME type is known restricts nothing.
  const accepted = mimetypes.length ? uniqueArray([...mimetypes, ...extensions]) : undefined
  return { typesInfo, accepted }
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
  const { mimetypes, extensions } = getGroupMimeInfo(piece)
  if (extensions.length)
    return { mimetypes, name: files.getTranslatedGroupName(piece), extlist: join(extensions) }
  // A single extension, which teachers also write without the dot.
  const extlist = piece.replace(/^\.?/, '.')
  const mimetype = getMimeType(extlist.toLowerCase())
  return { mimetypes: mimetype ? [mimetype] : [], extlist }
}
