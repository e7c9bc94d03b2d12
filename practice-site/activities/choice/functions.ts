/*
 * Serves the calls of the choice activity: listing, options, results, and the giving and taking
 * back of answers. An answer has no record of its own. It is the user's id in an option's
 * `userids`, so counts, ticks and limits are all worked out from those arrays. Reading handlers go
 * through `openChoice`, which works out where the caller stands. Writing handlers go through
 * `openForChange`, which adds the refusals, and end in `setAnswers`, which replaces all the
 * caller's answers at once.
 */
import {
  qxaModChoiceResultsAfterAnswer,
  qxaModChoiceResultsAfterClose,
  qxaModChoiceResultsAlways,
} from '../../../src/addons/mod/choice/wire.ts'
import { now } from '../../content/dates.ts'
import { pictureOf } from '../../files/files.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { int, list, optional } from '../../parameters.ts'
import { findById, findAuthor, fullName } from '../../records.ts'
import { Refusal } from '../../refusal.ts'
import type { SiteState } from '../../state.ts'
import {
  complete,
  defineList,
  defineView,
  describeInstance,
  openInstance,
  teaches,
} from '../modules.ts'
import type { Choice } from './content.ts'

type Option = Choice['options'][number]

/**
 * Takes the instance number, as found in `module.instance`, and not the id of the course module.
 */
export function findChoice({ choices }: SiteState, id: number): Choice {
  return findById(choices, id, 'choice')
}

/**
 * The flags hold for this caller at the moment of the call. `hasAnswered` is a plain value, so it
 * does not follow a later `setAnswers`.
 */
function openChoice(call: Call, id: number) {
  const module = openInstance(call, 'choice', id)
  const choice = findChoice(call.state, id)
  const { timeopen, timeclose, limitanswers } = choice.settings
  const isChosen = ({ userids }: Option) => userids.includes(call.user.id)
  // A `timeclose` of 0 means no closing date; without the first test, 0 would count as long past.
  // The closing second itself is already closed.
  const isClosed = timeclose > 0 && timeclose <= now()
  return {
    module,
    choice,
    isChosen,
    isClosed,
    isOpen: timeopen <= now() && !isClosed,
    hasAnswered: choice.options.some(isChosen),
    // A caller who already holds a place is not shut out by the limit. With `maxanswers` 2 and
    // `userids` [5, 6], the option is full for user 7 but not for user 5, who can send the same
    // answer again.
    hasNoPlace: (option: Option) =>
      limitanswers && option.userids.length >= option.maxanswers && !isChosen(option),
  }
}

/** Refuses unless the caller may answer, or change an answer, now. */
function openForChange(call: Call, id: number) {
  const opened = openChoice(call, id)
  if (!opened.isOpen) throw new Refusal('notopen', 'This choice is not open for answers.')
  // A first answer passes whatever `allowupdate` says. Deleting comes through here too, so without
  // `allowupdate` a saved answer cannot be withdrawn either.
  if (opened.hasAnswered && !opened.choice.settings.allowupdate) {
    throw new Refusal('choicesaved', 'Your choice has been saved and cannot be changed.')
  }
  return opened
}

/**
 * `chosen` is the complete new set, and an empty one clears the caller's answers. It must hold the
 * option objects of this very choice, since `includes` compares by identity.
 */
function setAnswers(choice: Choice, userid: number, chosen: Option[]) {
  for (const option of choice.options) {
    // Removing the id everywhere before adding it keeps it from standing twice in one option. User
    // 5 choosing again turns [5, 6] into [6, 5].
    option.userids = option.userids.filter((id) => id !== userid)
    if (chosen.includes(option)) option.userids.push(userid)
  }
  // Stamped after a deletion as well, because the activity's change report is built on this time
  // alone.
  choice.timeanswered = now()
}

function getResults(call: Call, { choiceid }: { choiceid: number }) {
  const { module, choice, isClosed, hasAnswered } = openChoice(call, choiceid)
  const { showresults, publish } = choice.settings
  const maySee =
    teaches(call, module) ||
    showresults === qxaModChoiceResultsAlways ||
    (showresults === qxaModChoiceResultsAfterClose && isClosed) ||
    (showresults === qxaModChoiceResultsAfterAnswer && hasAnswered)
  // Counts answers, not people: someone with two options counts twice. Options with 3 and 1
  // answers get 75 and 25 percent. With no answers, `total &&` below yields 0 instead of dividing
  // by zero.
  const total = choice.options.flatMap(({ userids }) => userids).length
  const describeUser = (userid: number) => {
    const user = findAuthor(call.state, userid)
    return { userid, fullname: fullName(user), profileimageurl: pictureOf(call.site, user) }
  }
  const options = choice.options.map(({ id, text, userids }) => {
    // A caller who may not see the results still gets every option, but the count, percentage and
    // users all come from this emptied list.
    const seen = maySee ? userids : []
    return {
      id,
      text: call.text(text),
      numberofuser: seen.length,
      percentageamount: total && (100 * seen.length) / total,
      userresponses: publish ? seen.map(describeUser) : [],
    }
  })
  return { options, warnings: [] }
}

/**
 * When `responses` is left out it becomes an empty list, which submitting refuses and deleting
 * takes to mean all answers.
 */
const responseShape = { choiceid: int, responses: optional(list(int), []) }

export const choiceFunctions: Functions = {
  mod_choice_get_choices_by_courses: defineList('choice', 'choices', (call, module) => ({
    ...describeInstance(call, module),
    ...findChoice(call.state, module.instance).settings,
  })),

  mod_choice_get_choice_options: define({ choiceid: int }, (call, { choiceid }) => {
    const { choice, isOpen, isChosen, hasNoPlace } = openChoice(call, choiceid)
    const options = choice.options.map((option) => ({
      id: option.id,
      text: call.text(option.text),
      maxanswers: option.maxanswers,
      countanswers: option.userids.length,
      checked: isChosen(option),
      disabled: !isOpen || hasNoPlace(option),
    }))
    return { options, warnings: [] }
  }),

  mod_choice_get_choice_results: define({ choiceid: int }, getResults),

  mod_choice_submit_choice_response: define(responseShape, (call, { choiceid, responses }) => {
    const { module, choice, hasNoPlace } = openForChange(call, choiceid)
    // Filtering the options, not the sent ids, drops unknown ids and repeats: [3, 3, 99] gives
    // option 3 once.
    const chosen = choice.options.filter(({ id }) => responses.includes(id))
    if (!chosen.length) throw new Refusal('atleastoneoption', 'Choose at least one option.')
    if (chosen.length > 1 && !choice.settings.allowmultiple) {
      throw new Refusal('multiplenotallowed', 'This choice takes one answer only.')
    }
    // The last check before anything is written, so a refusal leaves the earlier answers as they
    // were.
    if (chosen.some(hasNoPlace)) throw new Refusal('choicefull', 'This option is full.')
    setAnswers(choice, call.user.id, chosen)
    complete(module, call.user.id)
    const answers = chosen.map(({ id }) => ({ choiceid, optionid: id, userid: call.user.id }))
    return { answers, warnings: [] }
  }),

  mod_choice_delete_choice_responses: define(responseShape, (call, { choiceid, responses }) => {
    const { choice, isChosen } = openForChange(call, choiceid)
    // With options 1 and 2 held, sending [1] keeps 2, and sending nothing keeps none. The
    // `isChosen` filter below must stay, or options the caller never picked would be added as
    // answers.
    const isKept = ({ id }: Option) => responses.length > 0 && !responses.includes(id)
    setAnswers(choice, call.user.id, choice.options.filter(isChosen).filter(isKept))
    return { status: true, warnings: [] }
  }),

  mod_choice_view_choice: defineView('choice', 'choiceid'),
}
