import { day, now } from './dates.ts'

export interface Message {
  id: number
  useridfrom: number
  useridto: number
  /** HTML. */
  text: string
  timecreated: number
  /** 0 while it is unread. */
  timeread: number
  /** The users who have deleted it from their own history. */
  deletedBy?: number[]
}

/** How one user has filed another. */
export interface Relation {
  userid: number
  otherid: number
  kind: 'contact' | 'blocked'
}

/** The simulated people who answer messages. */
export interface Answering {
  /** Seconds until an answer comes; when absent, nobody answers. */
  delay?: number
  /** Users who have opened their messages, and so answer for themselves. */
  present: number[]
  /** Answers to come, by the id of the message that they answer. */
  due: { messageid: number; time: number }[]
}

declare module '../state.ts' {
  interface SiteState {
    messages: Message[]
    relations: Relation[]
    answering: Answering
  }
}

const [maya, amara, oliver, priya, tomas, wei, helen] = [3, 4, 5, 6, 7, 8, 9]

type Line = [from: number, text: string, state?: 'unread']

/** Messages between two people, a little over a minute apart. */
function talk(people: [number, number], start: number, lines: Line[]): Omit<Message, 'id'>[] {
  return lines.map(([useridfrom, text, state], index) => {
    const timecreated = start + index * 70
    const useridto = people[0] === useridfrom ? people[1] : people[0]
    return { useridfrom, useridto, text, timecreated, timeread: state ? 0 : timecreated + 30 }
  })
}

const at = (daysAhead: number, hour: number) => day(daysAhead) + hour * 3600
const minutesAgo = (minutes: number) => now() - minutes * 60

/** Maya and Oliver take turns at measuring the pond, which makes a history of several pages. */
function pondLog(): Omit<Message, 'id'>[] {
  const sightings = ['water fleas', 'snails', 'mayfly larvae', 'pond skaters', 'tadpoles']
  const replies = ['Noted, thanks!', 'It is in the table.', 'More than I expected.', 'Great.']
  return Array.from({ length: 40 }, (_, index) => {
    const [measurer, other] = index % 2 ? [maya, oliver] : [oliver, maya]
    return talk([maya, oliver], at(index - 42, 8.25), [
      [measurer, `Pond, day ${index + 1}: ${11 + ((index * 7) % 5)} °C at the jetty.`],
      [measurer, `${2 + ((index * 5) % 9)} ${sightings[index % sightings.length]} in the net.`],
      [other, replies[index % replies.length]],
    ])
  }).flat()
}

export function makeMessaging(url: string) {
  const page = `${url}/course/view.php?id=2`
  const messages = [
    ...pondLog(),
    ...talk([maya, helen], at(-9, 14), [
      [helen, 'Your essay outline is good. Do look at a second source for the last section.'],
      [maya, 'Thank you, I will!'],
    ]),
    ...talk([maya, wei], at(-4, 19), [
      [maya, 'Could you send me your notes from Tuesday?'],
      [wei, 'Of course. I will bring a copy tomorrow.'],
    ]),
    ...talk([maya, amara], at(-2, 15.5), [
      [maya, 'Hello Ms Osei, may I use a microscope after class on Thursday?'],
      [amara, 'Yes, room 204 is open until five.'],
      [amara, 'Bring your own sample, and label the jar please.'],
      [maya, 'I will. Thank you!'],
    ]),
    ...talk([amara, oliver], at(-1, 10), [
      [oliver, 'Could I have two more days for the lab report?', 'unread'],
    ]),
    ...talk([maya, oliver], at(-1, 17), [
      [oliver, 'That makes forty days. Shall we draw the graph on Friday?'],
      [maya, 'Yes! Library, after lunch?'],
      [oliver, 'See you there.'],
    ]),
    ...talk([maya, priya], minutesAgo(190), [
      [priya, 'Are you coming to rowing tonight? We need one more in the boat.', 'unread'],
    ]),
    ...talk([maya, amara], minutesAgo(45), [
      [maya, 'I found something with two flagella in my sample.<br>Could it be Chlamydomonas?'],
      [amara, 'It could well be. Does it have a red eyespot?', 'unread'],
      [amara, `Compare it with the pictures in <a href="${page}">our course</a>.`, 'unread'],
    ]),
  ]
  const relations: Relation[] = [
    ...[amara, oliver, priya, wei].map((otherid) => contact(maya, otherid)),
    ...[maya, helen].map((otherid) => contact(amara, otherid)),
    // Tomás refuses Maya's messages.
    { userid: tomas, otherid: maya, kind: 'blocked' },
  ]
  const answering: Answering = { delay: 3, present: [], due: [] }
  return {
    messages: messages.map((message, index): Message => ({ ...message, id: index + 1 })),
    relations,
    answering,
  }
}

const contact = (userid: number, otherid: number): Relation => ({
  userid,
  otherid,
  kind: 'contact',
})
