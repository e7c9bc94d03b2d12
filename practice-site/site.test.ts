/*
 * Tests the practice site from outside, over real HTTP: login, web service calls, files, browser
 * sessions, sign-up, injected faults and the control API. One server runs for the whole file and
 * is reset before each test, so a test can change the state, the settings or the faults without
 * undoing it. The helpers post, signIn, call and browse carry most of the requests; some tests
 * also reach into the site's state directly.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { request, type OutgoingHttpHeaders } from 'node:http'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { deprecatedFunctions, qxCoreWSPrefix, type SiteInfo } from '../src/core/sites/wire.ts'
import { startPracticeSite } from './http/server.ts'

let practice: Awaited<ReturnType<typeof startPracticeSite>>

beforeAll(async () => {
  practice = await startPracticeSite()
})
beforeEach(() => practice.reset())
afterAll(() => practice.close())

/**
 * The fields are sent as a form. The type of the answer is a mere assertion, as errors come back
 * through here too.
 */
async function post<T>(path: string, fields: Record<string, string>): Promise<T> {
  const answer = await fetch(practice.url + path, {
    method: 'POST',
    body: new URLSearchParams(fields),
  })
  return answer.json() as T
}

const signIn = (username = 'student', service = 'kelvra_mobile_app') =>
  post<{ token: string; privatetoken: string }>('/login/token.php', {
    username,
    password: 'practice',
    service,
  })

/**
 * Gives back an error as an ordinary value, so tests compare its errorcode instead of catching an
 * exception.
 */
const call = <T>(wstoken: string, wsfunction: string, parameters: Record<string, string> = {}) =>
  post<T>('/webservice/rest/server.php?kelvrawsrestformat=json', {
    wstoken,
    wsfunction,
    ...parameters,
  })

// Each row changes one field of a login that would otherwise succeed, so the error can only stem
// from that field.
test.each([
  ['a wrong password', { password: 'wrong' }, 'invalidlogin'],
  ['a service that the site lacks', { service: 'local_mobile' }, 'servicenotavailable'],
  ['somebody who must change the password', { username: 'jonas' }, 'forcepasswordchangenotice'],
])('gives no token for %s', async (_, changes, errorcode) => {
  const fields = { username: 'student', password: 'practice', service: 'kelvra_mobile_app' }
  const answer = await post('/login/token.php', { ...fields, ...changes })
  // toEqual rejects additional properties, so this also proves that no token is sent along with
  // the error.
  expect(answer).toEqual({ errorcode, error: expect.any(String) })
})

// The rows go from the call to the person: an unknown function, a missing parameter, an unexpected
// one, a course closed to the student, and then two users whose own accounts hold them back.
test.each([
  ['student', 'core_course_get_everything', {}, 'invalidrecord'],
  ['student', 'core_course_get_contents', {}, 'invalidparameter'],
  ['student', 'core_course_get_contents', { courseid: '2', colour: 'red' }, 'invalidparameter'],
  ['student', 'core_course_get_contents', { courseid: '4' }, 'requireloginerror'],
  ['leila', 'core_course_get_contents', { courseid: '2' }, 'sitepolicynotagreed'],
  ['noah', 'core_course_get_contents', { courseid: '2' }, 'usernotfullysetup'],
])('refuses %s the call %s %j', async (username, name, parameters, errorcode) => {
  // Signing in works for leila and noah as well; their refusal comes with the call.
  const { token } = await signIn(username)
  expect(await call(token, name, parameters)).toMatchObject({ errorcode })
})

test('an expired token is refused, and a new one works', async () => {
  const { token } = await signIn()
  // Raises the token generation of every user, so the token from before no longer fits, while the
  // next sign-in issues one of the new generation.
  practice.site.expireTokens()
  expect(await call(token, 'core_site_get_info')).toMatchObject({ errorcode: 'invalidtoken' })
  expect(await call((await signIn()).token, 'core_site_get_info')).toMatchObject({ userid: 3 })
})

interface Section {
  modules: { description: string }[]
}

test('reads nested parameters and prepares texts as asked', async () => {
  const { token } = await signIn()
  // Nested parameters travel as flat form fields with the path in brackets. This one stands for a
  // list with one option, which narrows the contents to the module 102.
  const label = {
    courseid: '2',
    'options[0][name]': 'cmid',
    'options[0][value]': '102',
  }
  const [{ modules }] = await call<Section[]>(token, 'core_course_get_contents', label)
  expect(modules).toHaveLength(1)
  expect(modules[0].description).toContain(`${practice.url}/webservice/pluginfile.php/`)

  // The same call without rewriting must return the text as stored, with its placeholder in place
  // of the site's address.
  const stored = await call<Section[]>(token, 'core_course_get_contents', {
    ...label,
    kelvrawsrewriteurls: 'false',
  })
  expect(stored[0].modules[0].description).toContain('"@@PLUGINFILE@@/pond.jpg"')
})

test('offers an old function where its replacement is off, and others with the prefix', async () => {
  // An entry maps the old name to the one that replaced it; any entry would do here.
  const [old, current] = Object.entries(deprecatedFunctions)[0]
  const { settings } = practice.state
  // Switching off the current function is what makes the site offer its predecessor.
  settings.functionsOff = [current]
  settings.mobilePlugin = { code: 1, functions: ['core_files_get_files'] }
  // The service local_mobile exists only once the plug-in is set; without it, the login test above
  // expects "servicenotavailable".
  const { token } = await signIn('student', 'local_mobile')
  const { functions } = await call<SiteInfo>(token, 'core_site_get_info')
  const names = functions.map(({ name }) => name)
  expect(names).toEqual(expect.arrayContaining([old, `${qxCoreWSPrefix}core_files_get_files`]))
  expect(names).not.toContain(current)
  // The plug-in's function must appear under its prefixed name alone.
  expect(names).not.toContain('core_files_get_files')
})

const lecture =
  '/webservice/pluginfile.php/10502/mod_resource/content/1/Measurements%20(5%20MB).dat'

// The file has 5 * 1024 * 1024 = 5,242,880 bytes, so its last byte is 5,242,879. The rows cover
// both ends given, an open end, the last five bytes, and a start just past the end, which has no
// body.
test.each([
  ['bytes=0-3', 206, 4, 'bytes 0-3/5242880'],
  ['bytes=5242878-', 206, 2, 'bytes 5242878-5242879/5242880'],
  ['bytes=-5', 206, 5, 'bytes 5242875-5242879/5242880'],
  ['bytes=5242880-', 416, 0, 'bytes */5242880'],
])('sends the part %s of a file', async (range, status, size, sent) => {
  const { token } = await signIn()
  const answer = await fetch(`${practice.url}${lecture}?token=${token}`, {
    headers: { Range: range },
  })
  expect(answer.status).toBe(status)
  expect(answer.headers.get('Content-Range')).toBe(sent)
  expect((await answer.arrayBuffer()).byteLength).toBe(size)
})

test('files are served only to users with access', async () => {
  const notes = '/webservice/pluginfile.php/100003/user/private/Notes%20on%20cells.txt'
  // Without a username the token is empty, which stands for a visitor who has not signed in.
  const status = async (path: string, username?: string) => {
    const token = username ? (await signIn(username)).token : ''
    return (await fetch(`${practice.url}${path}?token=${token}`)).status
  }
  expect(await status(notes, 'student')).toBe(200)
  expect(await status(notes, 'teacher')).toBe(403)
  expect(await status(notes)).toBe(403)
  // A valid token is not enough: oliver is signed in but has no access to this file.
  expect(await status(lecture, 'oliver')).toBe(403)
})

test('what was uploaded can be kept and fetched', async () => {
  const { token } = await signIn()
  const form = new FormData()
  form.set('token', token)
  // Umlauts, a space and "#" must survive the upload, the listing and the address; an unescaped
  // "#" would cut the address short.
  form.append('file', new File(['Ünicode'], 'Größe #1.txt'))
  const body = { method: 'POST', body: form }
  const answer = await fetch(`${practice.url}/webservice/upload.php`, body)
  const [{ itemid }] = (await answer.json()) as { itemid: number }[]
  // An upload lands in a draft area first, and this call moves the draft into the private files.
  await call(token, 'core_user_add_user_private_files', { draftid: String(itemid) })

  const place = { component: 'user', filearea: 'private', contextid: '-1', itemid: '0' }
  const folder = { ...place, filepath: '', filename: '' }
  const { files } = await call<{ files: { filename: string; url: string }[] }>(
    token,
    'core_files_get_files',
    folder,
  )
  const kept = files.find(({ filename }) => filename === 'Größe #1.txt')
  expect(await (await fetch(`${kept?.url}?token=${token}`)).text()).toBe('Ünicode')
})

/** A request with a session cookie that does not follow redirects. */
async function browse(path: string, cookie = '', fields?: Record<string, string>) {
  const answer = await fetch(practice.url + path, {
    method: fields ? 'POST' : 'GET',
    headers: { Cookie: cookie },
    body: fields && new URLSearchParams(fields),
    redirect: 'manual',
  })
  return {
    location: answer.headers.get('Location')?.replace(practice.url, ''),
    cookie: answer.headers.get('Set-Cookie')?.split(';')[0] ?? cookie,
    text: await answer.text(),
  }
}

test('a browser login hands the tokens back, signed with the passport', async () => {
  const launch = '/local/mobile/launch.php?service=kelvra_mobile_app&passport=7.25&urlscheme=app'
  const { location = '' } = await browse(launch)
  const fields = { username: 'student', password: 'practice' }
  const { cookie, location: back = '' } = await browse(location, '', fields)
  // The login page must lead back to the launch address with its query intact, since the passport
  // is needed for the signature.
  expect(back).toBe(launch)

  const { text } = await browse(back, cookie)
  const [, encoded] = text.match(/href="app:\/\/token=([^"]+)"/) ?? []
  // Signing in again gives the same tokens as the browser login, which makes them comparable here.
  const { token, privatetoken } = await signIn()
  const signature = createHash('md5').update(`${practice.url}7.25`).digest('hex')
  // The token in the link is Base64 of three parts joined by ":::": the MD5 of the site's address
  // and passport, the token and the private token.
  expect(atob(encoded)).toBe([signature, token, privatetoken].join(':::'))
})

test('a login key opens one page of the site, once', async () => {
  const { token, privatetoken } = await signIn()
  // Asks for a fresh key each time, because a key is used up by its first visit.
  const open = async (urltogo: string) => {
    const { key } = await call<{ key: string }>(token, 'tool_mobile_get_autologin_key', {
      privatetoken,
    })
    return `/admin/tool/mobile/autologin.php?${new URLSearchParams({ userid: '3', key, urltogo })}`
  }
  const address = await open(`${practice.url}/course/view.php?id=2`)
  const { location, cookie } = await browse(address)
  expect(location).toBe('/course/view.php?id=2')
  // The cookie from the autologin must open the course page by itself, without a key.
  expect((await browse('/course/view.php?id=2', cookie)).text).toContain('Introduction to Biology')

  // The same address a second time: the key is spent, so there is no redirect.
  expect((await browse(address)).location).toBeUndefined()
  // This address begins with the site's own as plain text but belongs to another host, so
  // comparing the beginnings of the strings would not be enough.
  expect((await browse(await open(`${practice.url}.evil.example/`))).location).toBeUndefined()
})

interface SignUpAnswer {
  success: boolean
  warnings: { item: string }[]
}

test('somebody new signs up, confirms the account and comes in', async () => {
  const signUp = async (changes: object) => {
    const person = { username: 'ida', password: 'long enough', firstname: 'Ida', lastname: 'Holm' }
    const args = { ...person, email: 'ida@home.example', ...changes }
    const body = JSON.stringify([{ index: 0, methodname: 'auth_email_signup_user', args }])
    const answer = await fetch(`${practice.url}/lib/ajax/service.php`, { method: 'POST', body })
    const [{ data }] = (await answer.json()) as { data: SignUpAnswer }[]
    return data
  }
  const refused = await signUp({ username: 'student', password: 'short' })
  // Both problems are reported in one answer, and the account is not created.
  expect(refused.warnings.map(({ item }) => item)).toEqual(['username', 'password'])
  expect(await signUp({})).toMatchObject({ success: true })

  const fields = { username: 'ida', password: 'long enough', service: 'kelvra_mobile_app' }
  // Before the link is opened, the right password gives an error of its own rather than a token.
  expect(await post('/login/token.php', fields)).toMatchObject({ errorcode: 'usernotconfirmed' })
  const [, link] = practice.state.letters[0].body.match(/href="([^"]+)"/) ?? []
  // The letter is markup, so the "&" in its link is escaped and has to be turned back before the
  // address is used.
  await browse(link.replaceAll('&#38;', '&').replace(practice.url, ''))
  expect(await post('/login/token.php', fields)).toHaveProperty('token')
})

test('faults apply to matching requests, as many times as set', async () => {
  const { token } = await signIn()
  const handbook = '/webservice/pluginfile.php/10103/mod_resource/content/1/Course%20handbook.pdf'
  const fetchFile = async () => {
    const answer = await fetch(`${practice.url}${handbook}?token=${token}`)
    return Buffer.from(await answer.arrayBuffer())
  }
  // Fetched before any fault is set, as the measure for the transfers below.
  const whole = await fetchFile()
  const { faults } = practice.site

  faults.push({ on: 'handbook', damaged: true, times: 1 })
  const damaged = await fetchFile()
  // The damage keeps the length, so it shows only when the contents are compared.
  expect([damaged.length, damaged.equals(whole)]).toEqual([whole.length, false])

  faults.push({ on: 'handbook', cut: true, times: 1 })
  await expect(fetchFile()).rejects.toThrow()

  // Four times the length per second takes a quarter of a second: five pieces with a wait of 50 ms
  // after each. The limit of 200 ms leaves some room.
  faults.push({ on: 'handbook', speed: whole.length * 4, times: 1 })
  const started = Date.now()
  expect(await fetchFile()).toEqual(whole)
  expect(Date.now() - started).toBeGreaterThan(200)

  faults.push({ on: 'handbook', lose: true, times: 1 })
  await expect(fetchFile()).rejects.toThrow()
  // The client gets no answer, yet the log has a 200: the site handled the request and only the
  // answer was lost.
  expect(practice.site.requests.at(-1)?.status).toBe(200)

  // Without "on" the fault matches any request. The sign-in uses up the first of two times and the
  // first call the second, so the last call succeeds.
  faults.push({ refuse: { errorcode: 'upgraderunning', message: 'Later' }, times: 2 })
  expect(await signIn()).toEqual({ errorcode: 'upgraderunning', error: 'Later' })
  // The login reports its message as "error", the web service as "message" with an exception, so
  // the same fault takes two forms.
  const refused = { errorcode: 'upgraderunning', message: 'Later', exception: expect.any(String) }
  expect(await call(token, 'core_site_get_info')).toEqual(refused)
  expect(await call(token, 'core_site_get_info')).toMatchObject({ username: 'student' })
})

test('an odd site leaves out what is optional, and sends numbers as text where it may', async () => {
  const changes = { settings: { isOdd: true } }
  await fetch(`${practice.url}/control/change`, { method: 'POST', body: JSON.stringify(changes) })
  const { token } = await signIn()
  const [forum] = await call<object[]>(token, 'mod_forum_get_forums_by_courses')
  // The forum's ids stay numbers even on an odd site, while the wiki below has its id as text.
  expect(forum).toMatchObject({ id: expect.any(Number), cmid: expect.any(Number) })
  expect(forum).not.toHaveProperty('istracked')
  const { subwikis } = await call<{ subwikis: object[] }>(token, 'mod_wiki_get_subwikis', {
    wikiid: '1',
  })
  expect(subwikis[0]).toMatchObject({ id: '1', canedit: true })
})

test('the control API refuses foreign origins, and assets allow no path traversal', async () => {
  // The asset path climbs out of its folder; the area, path and name together make the address
  // /1/x/a that is fetched at the end.
  const stolen = { area: '/1/x', path: '/', name: 'a', source: { asset: '../../package.json' } }
  // Uses the request of node:http to set the Origin and Host headers freely.
  const change = async (headers: OutgoingHttpHeaders): Promise<number> => {
    const call = request(`${practice.url}/control/change`, { method: 'POST', headers })
    call.end(JSON.stringify({ files: { 99: stolen } }))
    const [answer] = await once(call, 'response')
    // Draining the body frees the connection; the status is all that is needed.
    return answer.resume().statusCode
  }
  // A foreign origin, the origin "null" and a foreign Host are each refused, and the state must be
  // unchanged afterwards.
  for (const headers of [{ origin: 'https://a.org' }, { origin: 'null' }, { host: 'a.org:8100' }]) {
    expect(await change(headers)).toBe(403)
  }
  expect(practice.state.files).not.toContainEqual(stolen)

  // Another port of localhost is accepted, so the file record does get in this time. Fetching it
  // must still give 404, as its asset lies outside the folder.
  expect(await change({ origin: 'http://localhost:8101' })).toBe(200)
  expect(await fetch(`${practice.url}/pluginfile.php/1/x/a`)).toHaveProperty('status', 404)
})
