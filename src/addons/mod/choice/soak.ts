/*
 * Describes choices to the soak test: how to prepare them, how to make a random answer or removal,
 * how to answer from another device, and how to recognise the outcome. `act` saves through
 * `$qxaModChoiceSync` and hands over a record of the work, with the request text and the slot it
 * occupies. `elsewhere` reuses the slot and warning place of such a record to compete with it, and
 * `find` compares the recorded responses with the site's state.
 */
import type { SoakKind } from '@/testing/soak/kind'
import { readFresh } from '@/testing/soak/visit'

const courseid = 2
/** A choice whose answer can be changed, and one whose answer is final. */
const moduleIds = [125, 126]

const optionsFunction = 'mod_choice_get_choice_options'

/** Answers to choices. An empty `responses` removes an answer. */
const choices: SoakKind<{ choiceid: number; responses: number[] }> = {
  name: 'choice',
  writes: ['mod_choice_submit_choice_response', 'mod_choice_delete_choice_responses'],
  optional: ['mod_choice_get_choice_results'],
  stores: ['qxa_mod_choice_offline_responses'],
  conflicts: ['qxa.mod_choice.warninganswerchanged'],
  isNewestValid: true,

  async prepare({ qx }) {
    for (const moduleId of moduleIds) {
      const { id } = await qx.$qxaModChoice.getChoice(courseid, moduleId)
      await qx.$qxaModChoice.getOptions(id)
    }
  },

  async act({ qx, userid, random, mark, save }) {
    const { $qxaModChoice: choices, $qxaModChoiceSync: sync } = qx
    const choice = await choices.getChoice(courseid, random.pick(moduleIds))
    const options = await readFresh(qx, (how) => choices.getOptions(choice.id, how))
    // Has to be read before the save below, which may itself leave an answer waiting.
    const isWaiting = await qx.$qxaModChoiceOffline.responses.has({ choiceid: choice.id, userid })
    const basedOn = options.filter(({ checked }) => checked).map(({ id }) => id)
    const item = { instance: choice.id, courseid, userid }
    // Removal is tried only where answers can be changed, about one time in four. It picks no
    // options, and the empty list stands for removing all answers.
    const isRemoval = choice.allowupdate && random.chance(0.25)
    const count = isRemoval ? 0 : random.int(1, choice.allowmultiple ? 3 : 1)
    const responses = random.some(options, count).map(({ id }) => id)
    // Spreading the array gives an object keyed by position, with ids as text. Options 3 and 5 of
    // choice 1 become `"choiceid":"1","responses":{"0":"3","1":"5"}` once `slice` has cut the
    // outer braces, so the text can be found inside a larger object.
    const sent = { choiceid: String(choice.id), responses: { ...responses.map(String) } }
    // An answer consists of option ids alone and has no room for the mark, hence `isUnmarked`.
    const work = {
      mark: mark(),
      isUnmarked: true,
      sentText: JSON.stringify(sent).slice(1, -1),
      data: { choiceid: choice.id, responses },
      // While an answer waits, the screen shows it in place of the site's.
      hasShown: () => !isWaiting,
      slot: sync.idOf(item),
      warnsAt: { component: sync.component, id: sync.warningsIdOf(item) },
    }
    await save(work, () =>
      isRemoval
        ? sync.deleteResponses(item, choice.name, { basedOn })
        : sync.submitResponse(item, choice.name, responses, { basedOn }),
    )
  },

  /** The user answers on another device, where the first choice can be changed. */
  async elsewhere({ random, mark, pieces, signIn, write }, state) {
    const [piece] = random.some(
      pieces.filter(({ account, data }) => account !== 'elsewhere' && data.choiceid === 1),
      1,
    )
    const choice = state.choices.find(({ id }) => id === 1)
    // Chooses what this device has never sent: the application would take that for its own answer.
    const shown = pieces.flatMap(({ data }) => data.responses)
    // Responses from all pieces are excluded, not just those of the chosen one. When every option
    // has been used, nothing is left to pick and the step ends without writing.
    const unseen = choice?.options.filter(({ id }) => !shown.includes(id)) ?? []
    if (!piece || !choice || !unseen.length) return
    const writer = await signIn(piece.account)
    const responses = [random.pick(unseen).id]
    const work = {
      mark: mark(),
      isUnmarked: true,
      data: { choiceid: choice.id, responses },
      slot: piece.slot,
      warnsAt: piece.warnsAt,
    }
    // Calls the site function directly instead of going through sync, so the device under test
    // does not know of this answer.
    await write(writer, work, () => writer.call('mod_choice_submit_choice_response', work.data))
  },

  showsUnmarked: ({ data }, called, parameters) =>
    called === optionsFunction && parameters.get('choiceid') === String(data.choiceid),

  find({ userid, data: { choiceid, responses } }, state) {
    const options = state.choices.find(({ id }) => id === choiceid)?.options ?? []
    // The match must be exact in both directions. For responses [2], the user has to be listed
    // under option 2 and absent from the others; for an empty list, absent from all.
    const isThere = options.every(
      ({ id, userids }) => userids.includes(userid) === responses.includes(id),
    )
    return isThere ? [{ id: choiceid }] : []
  },
}

export default [choices]
