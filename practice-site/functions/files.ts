import { areaOf, contextOf } from '../areas.ts'
import { describeFile, filesIn } from '../files.ts'
import { int, optional, text } from '../parameters.ts'
import { Refusal } from '../refusal.ts'
import type { StoredFile } from '../state.ts'
import { define, type Call, type Functions } from './define.ts'

const where = {
  component: text,
  filearea: text,
  itemid: text,
  filepath: text,
  filename: text,
}

interface Place {
  component: string
  filearea: string
  itemid: string
  filepath: string
}

/** The files of a folder, and its folders, each once. */
function listFolder({ site }: Call, files: StoredFile[], place: Place) {
  const folder = place.filepath || '/'
  const isBelow = ({ path }: StoredFile) => path.startsWith(folder) && path !== folder
  const names = files.filter(isBelow).map(({ path }) => path.slice(folder.length).split('/')[0])
  const common = { ...place, itemid: Number(place.itemid) || 0 }
  return [
    ...[...new Set(names)].map((filename) => ({
      ...common,
      contextid: contextOf(files[0]),
      filename,
      filepath: `${folder}${filename}/`,
      isdir: true,
      url: null,
      timemodified: null,
    })),
    ...files
      .filter(({ path }) => path === folder)
      .map((file) => {
        const { fileurl, ...described } = describeFile(site, file)
        return { ...common, ...described, contextid: contextOf(file), isdir: false, url: fileurl }
      }),
  ]
}

export const fileFunctions: Functions = {
  /** The user's private files. Of the site's own files there are none. */
  core_files_get_files: define(
    {
      ...where,
      contextid: text,
      contextlevel: optional(text),
      instanceid: optional(int),
      modified: optional(int),
    },
    (call, { component, filearea, itemid, filepath }) => {
      const place = { component, filearea, itemid, filepath }
      const isPrivate = component === 'user' && filearea === 'private'
      const files = isPrivate ? filesIn(call.state, privateArea(call)) : []
      return { parents: [], files: listFolder(call, files, place) }
    },
  ),

  core_user_add_user_private_files: define({ draftid: int }, (call, { draftid }) => {
    const sent = filesIn(call.state, areaOf('user', call.user.id, `user/draft/${draftid}`))
    if (!sent.length) throw new Refusal('nofile', 'There is no file to keep.')
    for (const file of sent) file.area = privateArea(call)
    return null
  }),
}

const privateArea = ({ user }: Call) => areaOf('user', user.id, 'user/private')
