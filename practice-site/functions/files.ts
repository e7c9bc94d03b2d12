/*
 * Lets the caller browse files and keep uploaded drafts as private files. One function serves two
 * trees: the caller's private files, and the site's courses with their activities and files. In
 * the site's tree `contextid` alone selects the level, and `filepath` matters only inside an
 * activity. Folders are not read from a store of their own but derived from courses, modules or
 * the paths of files.
 */
import type { FileListEntry } from '../../src/addons/files/wire.ts'
import { contextBases, contextOf } from '../areas.ts'
import { addPrivateFiles, draftFiles, privateArea } from '../files/drafts.ts'
import { checkMayRead, describeFile, filesIn } from '../files/files.ts'
import { int, optional, text } from '../parameters.ts'
import { Refusal } from '../refusal.ts'
import type { CourseModule, StoredFile } from '../state.ts'
import { define, type Call, type Functions } from './define.ts'

/** The files of a folder, after its subfolders. */
function listFolder({ site }: Call, files: StoredFile[], folder: string): FileListEntry[] {
  // The component and area are read from the first file, so an empty list has to end here. All
  // files passed in must come from the same area.
  if (!files.length) return []
  // An area such as '/57/mod_folder/content' splits into an empty part, '57', 'mod_folder' and
  // 'content'; the first two are dropped.
  const [component, filearea] = files[0].area.split('/').slice(2)
  const place = { contextid: contextOf(files[0]), component, filearea, itemid: 0 }
  // For the folder '/', a file with path '/a/b/' yields the subfolder 'a'. The set below merges
  // repeated names. `folder` must end with a slash, or '/a' would also match '/ab/'.
  const subfolders = files
    .filter(({ path }) => path.startsWith(folder) && path !== folder)
    .map(({ path }) => path.slice(folder.length).split('/')[0])
  return [
    ...[...new Set(subfolders)].map((filename) => ({
      ...place,
      filename,
      filepath: `${folder}${filename}/`,
      isdir: true,
    })),
    ...files
      .filter(({ path }) => path === folder)
      .map((file) => {
        const { fileurl, ...described } = describeFile(site, file)
        return { ...place, ...described, isdir: false, url: fileurl }
      }),
  ]
}

/** The site's tree: the user's courses, their File and Folder activities, and the files of these. */
function listSite(call: Call, contextid: number, folder: string): FileListEntry[] {
  const { site, state, user } = call
  const contentOf = ({ id, modname }: CourseModule) =>
    filesIn(state, `/${contextBases.module + id}/mod_${modname}/content`)
  // Membership is required here, and hidden courses are left out even for their teachers.
  const courses = state.courses.filter(
    ({ members, isHidden }) => !isHidden && members.some(({ userid }) => userid === user.id),
  )
  const modules = state.modules.filter(
    (module) =>
      ['resource', 'folder'].includes(module.modname) &&
      !module.isHidden &&
      !module.availabilityinfo &&
      courses.some(({ id }) => id === module.course),
  )
  // The top level. An empty or non-numeric `contextid` also arrives here, as `Number` makes it 0
  // or NaN.
  if (!contextid) return courses.map(({ id, fullname }) => context('course', id, fullname))

  // An id that fits no listed activity is tried as a course next. If it fits neither, the list is
  // empty and nothing is refused.
  const opened = modules.find(({ id }) => contextBases.module + id === contextid)
  if (!opened) {
    return modules
      .filter(({ course }) => contextBases.course + course === contextid)
      .map(({ id, name }) => context('module', id, name))
  }
  const files = contentOf(opened)
  // This runs before anything is listed, so a refusal for one file refuses the whole folder.
  for (const file of files) checkMayRead(site, file, user)
  return listFolder(call, files, folder)
}

/** A course or an activity, listed as a folder that belongs to no component. */
function context(kind: keyof typeof contextBases, id: number, filename: string): FileListEntry {
  // The client gets only a `contextid` to go on with, and sending it back opens the next level in
  // `listSite`.
  const nowhere = { component: null, filearea: null, itemid: null, filepath: null }
  return { ...nowhere, contextid: contextBases[kind] + id, filename, isdir: true }
}

export const fileFunctions: Functions = {
  core_files_get_files: define(
    {
      contextid: text,
      component: text,
      filearea: text,
      itemid: text,
      filepath: text,
      filename: text,
      contextlevel: optional(text),
      instanceid: optional(int),
      modified: optional(int),
    },
    (call, { contextid, component, filearea, filepath }) => {
      const folder = filepath || '/'
      const files =
        component === 'user' && filearea === 'private'
          ? listFolder(call, filesIn(call.state, privateArea(call.user)), folder)
          : listSite(call, Number(contextid), folder)
      return { parents: [], files }
    },
  ),

  core_user_add_user_private_files: define({ draftid: int }, (call, { draftid }) => {
    const sent = draftFiles(call, draftid)
    if (!sent.length) throw new Refusal('nofile', 'There is no file to keep.')
    addPrivateFiles(call, sent)
    return null
  }),
}
