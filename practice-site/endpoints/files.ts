/*
 * Sends stored files to the application and to browsers, and takes uploads in. Both download
 * handlers settle who is asking and then share one path: find the file, check the right to read
 * it, and send it with headers derived from its name. An upload is parsed, tied to its sender and
 * checked against the site's limits before the draft or private store takes it, which can still
 * refuse.
 */
import { randomInt } from 'node:crypto'
import { browserUser, checkIsOpen, findLogin } from '../accounts.ts'
import { json, type Answer } from '../http/answer.ts'
import { contextOf } from '../areas.ts'
import { now } from '../content/dates.ts'
import { addDraftFiles, addPrivateFiles, draftArea } from '../files/drafts.ts'
import { checkMayRead, findFile } from '../files/files.ts'
import { mimeType } from '../files/mime-types.ts'
import { Refusal } from '../refusal.ts'
import type { SiteRequest } from '../http/request.ts'
import type { Handler } from '../http/route.ts'
import type { PracticeSite } from '../site.ts'
import { openSource } from '../files/sources.ts'
import type { StoredFile, User } from '../state.ts'

/** `/webservice/pluginfile.php`: files for the application, by token. */
export const tokenFile: Handler = (site, request) => {
  checkIsOpen(site)
  return serve(site, request, findLogin(site, request.query.token).user)
}

/** `/pluginfile.php`: files for a browser, by session cookie or token. */
export const browserFile: Handler = (site, request) => {
  checkIsOpen(site)
  const { token } = request.query
  // A token wins over the session cookie. Without a session the user may be undefined, and
  // `checkMayRead` decides what such a visitor gets.
  const user = token ? findLogin(site, token).user : browserUser(site, request.cookies)
  return serve(site, request, user)
}

function serve(site: PracticeSite, { rest, query }: SiteRequest, user?: User): Answer {
  const file = findFile(site.state, rest)
  checkMayRead(site, file, user)
  // Follows the check of rights, so a reader who may not have the file is not told that it is
  // lost.
  if (file.isLost) throw new Refusal('filenotfound', 'Sorry, the file could not be found', 404)
  return sendFile(file, query.forcedownload === '1')
}

/**
 * Area and path are not needed here, which lets `foreignFile` send something that is not in the
 * store.
 */
function sendFile(
  { name, source, speed, timemodified }: Omit<StoredFile, 'area' | 'path'>,
  isDownload = false,
): Answer {
  // `timemodified` is in seconds, hence the factor 1000 below. The file name is percent-encoded as
  // UTF-8, so `Notes on cells.txt` goes out as `Notes%20on%20cells.txt`.
  const type = mimeType(name)
  return {
    status: 200,
    headers: {
      'Content-Type': type.startsWith('text/') ? `${type}; charset=utf-8` : type,
      'Accept-Ranges': 'bytes',
      'Last-Modified': new Date(timemodified * 1000).toUTCString(),
      'Content-Disposition': `${isDownload ? 'attachment' : 'inline'}; filename*=UTF-8''${encodeURIComponent(name)}`,
    },
    body: openSource(source),
    speed,
  }
}

/** `/webservice/upload.php`: puts files into a draft area, from where other functions take them. */
export const upload: Handler = async (site, { headers, body }) => {
  // `Response` does the form parsing. It needs the request's content type, which holds the
  // boundary between the parts.
  const form = await new Response(new Uint8Array(body), {
    headers: { 'Content-Type': headers['content-type'] ?? '' },
  }).formData()
  const { user } = findLogin(site, String(form.get('token')))
  checkIsOpen(site)
  const { canUpload, usermaxuploadfilesize } = site.state.settings
  if (!canUpload) throw new Refusal('nofileupload', 'Uploads are switched off on this site.')
  // A missing, zero or non-numeric id draws a new one from 1 to 2147483647, as the upper bound is
  // exclusive.
  const itemid = Number(form.get('itemid')) || randomInt(1, 2 ** 31)
  const isPrivate = form.get('filearea') === 'private'
  // Provisional for private files, since `addPrivateFiles` puts its own area in its place.
  const area = draftArea(user, itemid)
  const sent = [...form.values()].filter((value) => typeof value !== 'string')
  if (!sent.length) throw new Refusal('nofile', 'No file was sent.')
  // A negative limit means none, and 0 lets just empty files through. One file that is too large
  // refuses the whole upload.
  if (usermaxuploadfilesize >= 0 && sent.some(({ size }) => size > usermaxuploadfilesize)) {
    throw new Refusal('upload_error_ini_size', 'The file is larger than this site allows.')
  }
  // A slash in a name would read as a folder in the file's address, so `a/b.txt` becomes
  // `a_b.txt`.
  const received = await Promise.all(
    sent.map(async (file) => ({
      area,
      path: '/',
      name: file.name.replaceAll('/', '_'),
      source: { base64: Buffer.from(await file.arrayBuffer()).toString('base64') },
      timemodified: now(),
      author: `${user.firstname} ${user.lastname}`,
    })),
  )
  const { state } = site
  const stored = isPrivate
    ? addPrivateFiles({ state, user }, received)
    : addDraftFiles({ state, user }, itemid, received)
  // Describes what was stored, not what was sent: a second private `a.txt` comes back as `a
  // (1).txt`.
  return json(
    stored.map((file) => ({
      component: 'user',
      contextid: contextOf(file),
      userid: String(user.id),
      filearea: isPrivate ? 'private' : 'draft',
      filename: file.name,
      filepath: file.path,
      itemid,
      license: 'allrightsreserved',
      author: file.author,
    })),
  )
}

/** `/elsewhere/leaf.jpg`: a cross-origin file, which this server serves under another host name. */
export const foreignFile =
  (name: string): Handler =>
  () =>
    sendFile({ name, source: { asset: name }, timemodified: 0 })
