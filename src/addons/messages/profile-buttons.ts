/*
 * Builds the profile buttons for writing to another user, for adding or removing a contact, and
 * for blocking or unblocking. The two toggling buttons share `toggleButton`: a function finds the
 * change that is possible now, the entry shows it, and a tap looks it up again before applying it.
 * Events keep the two in step, since each raises the one that the other follows.
 */
import {
  addOutline,
  chatbubbleOutline,
  checkmarkCircleOutline,
  closeCircleOutline,
  removeOutline,
} from 'ionicons/icons'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { ProfileHandler } from '@/core/components/user/delegate'
import { qxCoreEventSiteBack } from '@/core/events'
import { promiseFails } from '@/core/util/promises'
import { addUpdatedEvent, blockUpdatedEvent, discussionState } from './constants'

/** One of the two things that a toggling button does. */
interface Change {
  /** Names the button's text, its confirmation and its CSS class. */
  name: 'addcontact' | 'removecontact' | 'blockcontact' | 'unblockcontact'
  icon: string
  /**
   * Set for removing and blocking; without it the change is applied at once.
   */
  needsConfirmation?: boolean
  apply(): Promise<void>
}

type ButtonEvent = typeof addUpdatedEvent | typeof blockUpdatedEvent

/**
 * Hides the buttons on the user's own profile. The comparison is strict, so an id given as a
 * string would never match.
 */
const forOtherUsers = (qx: Services): Omit<ProfileHandler, 'getController'> => ({
  isEnabled: () => qx.$qxaMessages.isPluginEnabled(),
  isEnabledForUser: ({ id }) => id !== qx.$qxSite.getUserId(),
})

export function sendMessageButton(qx: Services): ProfileHandler {
  return {
    ...forOtherUsers(qx),
    type: 'communication',
    // Called in two steps: first with the user, then with the entry, which is filled in place.
    getController: (user) => (entry) => {
      entry.title = 'qxa.messages.message'
      entry.class = 'qxa-messages-sendmessage-handler'
      entry.icon = chatbubbleOutline
      entry.action = () =>
        qx.$qxNavigation.go(discussionState, { userId: user.id, showKeyboard: true })
    },
  }
}

export function contactButton(qx: Services): ProfileHandler {
  const { $qxaMessages: messages } = qx
  // The change offered is the opposite of the present state: a contact can be removed, anyone else
  // added.
  return toggleButton(qx, { raises: addUpdatedEvent, follows: blockUpdatedEvent }, async (id) =>
    (await messages.isContact(id))
      ? {
          name: 'removecontact',
          icon: removeOutline,
          needsConfirmation: true,
          apply: () => messages.removeContact(id),
        }
      : { name: 'addcontact', icon: addOutline, apply: () => messages.addContact(id) },
  )
}

export function blockButton(qx: Services): ProfileHandler {
  const { $qxaMessages: messages } = qx
  // Mirrors `contactButton` with the two events swapped.
  return toggleButton(qx, { raises: blockUpdatedEvent, follows: addUpdatedEvent }, async (id) =>
    (await messages.isBlocked(id))
      ? {
          name: 'unblockcontact',
          icon: checkmarkCircleOutline,
          apply: () => messages.unblockContact(id),
        }
      : {
          name: 'blockcontact',
          icon: closeCircleOutline,
          needsConfirmation: true,
          apply: () => messages.blockContact(id),
        },
  )
}

function toggleButton(
  qx: Services,
  { raises, follows }: { raises: ButtonEvent; follows: ButtonEvent },
  findChange: (userId: number) => Promise<Change>,
): ProfileHandler {
  return {
    ...forOtherUsers(qx),
    type: 'action',
    getController: (user) => (entry) => {
      // The change the user sees at the moment. While it is undefined, before the first read or
      // after a failed one, a tap applies nothing.
      let offered: Change['name'] | undefined

      async function updateTitle() {
        const change = await findChange(user.id).catch(ignore('read the contacts'))
        offered = change?.name
        // With an unknown state the button could promise the wrong thing, so it is hidden until a
        // later update succeeds.
        if (!change) return void (entry.hidden = true)
        entry.hidden = false
        entry.title = `qxa.messages.${change.name}`
        entry.class = `qxa-messages-${change.name}-handler`
        entry.icon = change.icon
      }

      /** Does what the button says: "Block contact" must not unblock somebody who was blocked elsewhere. */
      async function applyOffered() {
        const change = await qx.$qxSitesManager.forCurrentUser(findChange(user.id))
        // If "blockcontact" is shown but the user was blocked elsewhere, the new lookup gives
        // "unblockcontact". The names differ, so nothing is applied and the title is updated
        // afterwards.
        if (change.name === offered) await confirmAndApply(qx, change)
      }

      entry.action = async () => {
        // Ignores further taps while one is in progress; the flag is set before the first wait.
        if (entry.spinner) return
        entry.spinner = true
        await applyOffered().catch((error) =>
          qx.$qxUtil.showErrorModalDefault(error, 'qx.core.error'),
        )
        // Reached after success, failure or a cancelled question alike. This button does not
        // listen to its own event, so it refreshes itself next.
        qx.$qxEvents.trigger(raises)
        await updateTitle()
        entry.spinner = false
      }

      void updateTitle()
      const observers = ([follows, qxCoreEventSiteBack] as const).map((event) =>
        qx.$qxEvents.on(event, () => void updateTitle()),
      )
      // The returned function ends the subscriptions; without calling it, the observers would go
      // on updating an entry no longer shown.
      return () => observers.forEach((observer) => observer.off())
    },
  }
}

async function confirmAndApply(qx: Services, change: Change): Promise<void> {
  if (change.needsConfirmation) {
    // The name "blockcontact" gives the text keys `qxa.messages.blockcontact` and
    // `qxa.messages.blockcontactconfirm`, so a new change that needs confirmation needs both.
    const title = qx.$qxLang.instant(`qxa.messages.${change.name}`)
    const question = qx.$qxLang.instant(`qxa.messages.${change.name}confirm`)
    const options = { okText: title, destructive: true }
    // A rejected dialog counts as a "no" and ends quietly, whereas an error from `apply` below
    // reaches the button's error dialog.
    if (await promiseFails(qx.$qxUtil.showConfirm(question, title, options))) return
  }
  await change.apply()
}
