/*
 * Builds the user records and the stored files of their profile pictures. Each record starts from
 * shared defaults, then gets its id and names, then its own exceptions, so what comes later wins.
 * The people written out here come first, and the extras from `audience` follow with generated
 * user names.
 */
import { areaOf } from '../areas.ts'
import type { StoredFile, User } from '../state.ts'
import { audience } from './audience.ts'
import { day } from './dates.ts'

/** Everybody's password. */
export const password = 'practice'

/**
 * Evaluated once when the module loads, so people share one `lastaccess` unless their own details
 * replace it.
 */
const ordinary = {
  password,
  city: 'Oakfield',
  country: 'GB',
  homepage: 1,
  tokenGeneration: 0,
  hasAgreed: true,
  lastaccess: day(-1) + 60_000,
}

/**
 * `more` is spread last, so it can replace the defaults and even the derived names and e-mail
 * address.
 */
function person(id: number, username: string, name: string, more: Partial<User> = {}): User {
  // Splits at spaces: the first word is the first name and the rest the last name. A single word
  // would give an empty last name.
  const [firstname, ...rest] = name.split(' ')
  const lastname = rest.join(' ')
  return {
    ...ordinary,
    id,
    username,
    firstname,
    lastname,
    email: `${username}@oakfield.example`,
    ...more,
  }
}

export const makePeople = (): User[] => [
  person(2, 'admin', 'Ruth Albrecht', { picture: 'ruth.jpg', interests: 'School administration' }),
  person(3, 'student', 'Maya Lindqvist', {
    picture: 'maya.jpg',
    description: '<p>Second year. I like ponds, microscopes and everything that moves in them.</p>',
    interests: 'Microscopy, Rowing, Drawing',
    phone2: '07700 900412',
    url: 'https://pondlife.example/maya',
    customfields: {
      house: 'Rowan',
      school: 'Millbrook School',
      birthday: String(new Date(2007, 3, 18).getTime() / 1000),
      goals: '<p>To name <b>everything</b> that lives in a drop of pond water.</p>',
      library: '1',
      locker: 'B 17',
    },
  }),
  person(4, 'teacher', 'Amara Osei', {
    picture: 'amara.jpg',
    description:
      '<p>I teach biology and run the pond project. You find me in room 204 on Thursdays.</p>',
    interests: 'Ecology, Field work',
    phone1: '01632 960204',
    address: '12 College Lane',
  }),
  person(5, 'oliver', 'Oliver Grant', { picture: 'oliver.jpg', customfields: { house: 'Birch' } }),
  person(6, 'priya', 'Priya Nair', { picture: 'priya.jpg', customfields: { house: 'Rowan' } }),
  person(7, 'tomas', 'Tomás Rivera', { city: 'Sevilla', country: 'ES', hidesEmail: true }),
  person(8, 'wei', 'Chen Wei', { picture: 'wei.jpg', city: 'Suzhou', country: 'CN' }),
  person(9, 'helen', 'Helen Marsh', {
    picture: 'helen.jpg',
    description: '<p>History and everything that people once believed.</p>',
  }),
  person(10, 'jonas', 'Jonas Becker', { mustChangePassword: true }),
  person(11, 'leila', 'Leila Haddad', { hasAgreed: false }),
  person(12, 'noah', 'Noah Fraser', { isIncomplete: true, city: '', country: '' }),
  ...audience.map(({ id, name, ...home }) =>
    person(id, `student${id}`, name, { ...home, isExtra: true }),
  ),
]

/**
 * The filter drops users without a picture, so the empty default merely satisfies the type. The
 * files share the name `f1.jpg`, and the user's id in the area keeps them apart.
 */
export const makePictures = (people: User[]): StoredFile[] =>
  people
    .filter(({ picture }) => picture)
    .map(({ id, picture = '' }) => ({
      area: areaOf('user', id, 'user/icon'),
      path: '/',
      name: 'f1.jpg',
      source: { asset: picture },
      timemodified: day(-200),
    }))
