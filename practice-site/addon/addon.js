/*
 * Adds a pond counter to the app as a screen, an entry in the side menu and a rule for quizzes.
 * `configure` registers all three with the app's services. The screen and the quiz rule never call
 * each other: they meet in the settings, where the screen stores its counts and the rule adds them
 * up.
 */
import { h, reactive } from 'vue'
import {
  QxContextMenu,
  QxContextMenuItem,
  QxPage,
  useModuleScreen,
  useServices,
} from 'kelvra-client'

/**
 * Serves both as the name of the navigation state and as the settings key of the counts, so a new
 * value would also lose sight of the counts already stored.
 */
const state = 'site.oakfield-pondwatch'
const text = (name) => `qxa.local_oakfield_pondwatch.${name}`
const icon = `data:image/svg+xml;utf8,
  <svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 512 512' class='ionicon' fill='none'
    stroke='currentColor' stroke-width='32' stroke-linecap='round'>
    <circle cx='152' cy='136' r='64' /><circle cx='360' cy='136' r='64' />
    <path d='M112 186c-44 28-64 70-64 118 0 88 93 144 208 144s208-56 208-144c0-48-20-90-64-118
      M214 158q42-14 84 0M144 312q112 88 224 0' /></svg>`
/**
 * Each name is the key of a stored count and part of a translation key, so a new animal needs its
 * text as well.
 */
const animals = ['frog', 'newt', 'dragonfly', 'heron']

/** The page "Using the microscope". There is no signal at the pond, so the menu can download it. */
const guideId = 112

/** Counts the animals that somebody sees at the college's pond. The counts stay on the device. */
const PondWatch = {
  setup() {
    const qx = useServices()
    const { $qxConfig: settings, $qxCourseHelper: helper, $qxLang: language } = qx
    const seen = reactive({})
    // The screen shows zeros until the stored counts arrive. They are copied into `seen` because
    // replacing the object would cut its tie to the rendering.
    settings.get(state, {}).then((stored) => Object.assign(seen, stored))

    const guide = useModuleScreen()
    // Looks the guide up anew for each use and passes on the module and its course. A failure is
    // only logged, so the counter works without the guide.
    const withGuide = (use) =>
      qx.$qxCourse
        .getModule(guideId)
        .then((module) => use(module, module.course))
        .catch((failure) => console.debug('The guide is not there', failure))
    withGuide((...module) => helper.fillContextMenu(guide, ...module, false, 'qxaModPage'))
    // `timemodified` stays empty until the guide's details are filled in, and until then the menu
    // has no item.
    const menu = () =>
      guide.timemodified &&
      h(QxContextMenuItem, {
        content: guide.timemodified,
        iconAction: guide.prefetchStatusIcon,
        action: () => withGuide((...module) => helper.contextMenuPrefetch(guide, ...module)),
      })

    const count = (animal) => {
      seen[animal] = (seen[animal] ?? 0) + 1
      // Stores a plain copy instead of the reactive object.
      settings.set(state, { ...seen })
    }
    const row = (animal) => {
      const name = language.instant(text(animal))
      // The translated animal goes into the label's `$a`, which gives "One more: Frog" in English.
      const label = language.instant(text('add'), { $a: name })
      return h('li', [
        h('span', name),
        h('output', seen[animal] ?? 0),
        h(
          'button',
          { class: 'qx-button', 'aria-label': `+1 (${label})`, onClick: () => count(animal) },
          '+1',
        ),
      ])
    }
    return () =>
      h(
        QxPage,
        { title: language.instant(text('title')) },
        {
          end: () => h(QxContextMenu, menu),
          default: () =>
            h('section', { class: 'qx-panel qxa-pondwatch' }, [
              h('img', { src: '$ADDONPATH$/pond.svg', alt: '' }),
              h('p', language.instant(text('introduction'))),
              h('ul', animals.map(row)),
            ]),
        },
      )
  },
}

/** A quiz about the pond learns how many animals its user has counted. */
const pondQuizRule = ({ $qxConfig: settings }) => ({
  isEnabled: () => true,
  isPreflightCheckRequired: () => false,
  async getFixedPreflightData(_quiz, _attempt, preflightData) {
    // Counts of 2 frogs and 1 newt send 3; a user who has counted nothing sends 0.
    const counts = Object.values(await settings.get(state, {}))
    preflightData.pondcount = counts.reduce((sum, count) => sum + count, 0)
  },
})

export default {
  name: 'qx.addons.local_oakfield_pondwatch',
  configure(qx) {
    const { $qxNavigation: navigation, $qxSideMenuDelegate: menu } = qx
    navigation.states.add({
      name: state,
      path: '/oakfield-pondwatch',
      // Has the shape of a dynamic `import()`, a promise of an object with a `default`.
      screen: async () => ({ default: PondWatch }),
    })
    menu.registerNavHandler('oakfield_pondwatch', {
      getController: () => (entry) => {
        Object.assign(entry, { icon, title: text('title'), state })
      },
    })
    qx.$qxaModQuizAccessRulesDelegate.registerHandler(
      'qxaOakfieldPondwatch',
      'quizaccess_pondwatch',
      pondQuizRule(qx),
    )
  },
}
