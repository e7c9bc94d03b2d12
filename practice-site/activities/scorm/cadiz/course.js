// What an authoring tool puts into every course, so that it runs in players of either standard.
function findRuntime(name, holder = window) {
  // The top window is its own parent, which ends the climb. Only then is the window's opener
  // tried, with its own parents, for a course that runs in a popup.
  while (!holder[name] && holder.parent !== holder) holder = holder.parent
  return holder[name] ?? (holder.opener && findRuntime(name, holder.opener))
}

const modern = findRuntime('API_1484_11')
const runtime = modern ?? findRuntime('API')
/**
 * The two standards name the same values differently, so the names must match the runtime that was
 * found.
 */
const elements = modern
  ? { status: 'cmi.success_status', score: 'cmi.score.raw', time: 'cmi.session_time' }
  : { status: 'cmi.core.lesson_status', score: 'cmi.core.score.raw', time: 'cmi.core.session_time' }
/**
 * Tries "Initialize" first and then "LMSInitialize". The function is called on its own, so it gets
 * no `this` from the runtime.
 */
const call = (name, ...input) => (runtime[name] ?? runtime[`LMS${name}`])(...input)

const opened = Date.now()
/**
 * "hints=2" gives 2, a missing cookie 0.
 */
const readCookie = () => Number(document.cookie.match(/hints=(\d+)/)?.[1] ?? 0)

function writeMenu() {
  const request = new XMLHttpRequest()
  // `false` makes the request synchronous, so the XML is there as soon as `send` returns.
  request.open('GET', 'course.xml', false)
  request.send()
  const sources = [...request.responseXML.querySelectorAll('source')]
  const buttons = sources.map((source, index) => {
    const address = `source.html?${encodeURIComponent(source.getAttribute('file'))}`
    return `<button onclick="parent.stage.location.href = '${address}'">
      Lección ${index + 1}: ${source.textContent}</button>`
  })
  const menu = window.frames.menu.document
  menu.open()
  menu.write(`<!doctype html><html lang="en"><title>Contents</title>
    <link rel="stylesheet" href="style.css"><body class="menu">
    <a href="cover.html" target="stage" onclick="event.stopPropagation()">Cádiz, 1812</a>
    ${buttons.join('')}
    <button onclick="window.open('notes.html', 'notes', 'width=480,height=360')">Notes</button>`)
  menu.close()
}

window.start = () => {
  writeMenu()
  call('Initialize', '')
  // `finish` counts the keys of `localStorage`, so leftovers of an earlier visit would count as
  // pages read.
  for (const storage of [localStorage, sessionStorage]) storage.clear()
  document.cookie = 'hints=0'
}

// The pages only keep count. The results are sent when the learner leaves.
window.finish = () => {
  // Two right answers and one hint give 67 - 10 = 57, which is failed once all three pages are
  // read. Below zero, 0 is sent.
  const score = Math.round((100 * Number(sessionStorage.right ?? 0)) / 3) - 10 * readCookie()
  const hasReadAll = Object.keys(localStorage).length === 3
  const seconds = Math.ceil((Date.now() - opened) / 1000)
  call('SetValue', elements.status, !hasReadAll ? 'incomplete' : score < 60 ? 'failed' : 'passed')
  call('SetValue', elements.score, Math.max(score, 0))
  // The time of day of a date near 1970 serves as a duration: 125 seconds become "00:02:05".
  call('SetValue', elements.time, new Date(seconds * 1000).toISOString().slice(11, 19))
  alert('¡Hasta mañana!')
  // Here the names differ by more than the prefix, so `call` could not find the older one by
  // itself.
  call(modern ? 'Terminate' : 'Finish', '')
}
