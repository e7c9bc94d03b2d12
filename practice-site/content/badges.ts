/*
 * Supplies the badges of the practice site and the image file of each. The badges are plain
 * records that hold their own list of recipients, and `badgeImage` turns one of them into a stored
 * file. Times are counted back from the current day, so the data doesn't grow old.
 */
import { siteArea } from '../areas.ts'
import type { StoredFile } from '../state.ts'
import { chemistryId } from './catalogue.ts'
import { biologyId, historyId } from './courses.ts'
import { day } from './dates.ts'

export interface Badge {
  id: number
  name: string
  description: string
  /** A file of the folder `assets`. */
  image: string
  issuername: string
  issuercontact: string
  /** Absent for a badge of the whole site. */
  courseid?: number
  /** Absent: it never expires. */
  validDays?: number
  /** When it was issued, by user id. */
  issued: Record<number, number>
}

/**
 * Adds `badges` to the site's state from here, so state.ts needn't know about badges.
 */
declare module '../state.ts' {
  interface SiteState {
    badges: Badge[]
  }
}

const amara = { issuername: 'Amara Osei', issuercontact: 'teacher@oakfield.example' }
const helen = { issuername: 'Helen Marsh', issuercontact: 'helen@oakfield.example' }
const office = { issuername: 'The college office', issuercontact: 'office@oakfield.example' }
/**
 * 54,900 seconds are 15 hours and 15 minutes on top of what `day` gives.
 */
const afternoon = (daysAgo: number) => day(-daysAgo) + 54_900

/**
 * A function, so that each call makes new objects with fresh times, and changes to one site's
 * badges don't reach another's.
 */
export const makeBadges = (): Badge[] => [
  {
    id: 1,
    name: 'Pond explorer',
    description: 'Found, drew and named ten species that live in the pond behind the school.',
    image: 'badge-pond.svg',
    ...amara,
    courseid: biologyId,
    issued: { 3: afternoon(3), 6: afternoon(2) },
  },
  {
    id: 2,
    name: 'Microscope licence',
    description: 'Prepares a clean slide and may use the microscopes without supervision.',
    image: 'badge-microscope.svg',
    ...amara,
    courseid: biologyId,
    validDays: 365,
    issued: { 3: afternoon(24), 6: afternoon(24), 8: afternoon(23) },
  },
  {
    id: 3,
    name: 'Source detective',
    description: 'Worked out who wrote an unsigned letter of 1792, and for whom.',
    image: 'badge-sources.svg',
    ...helen,
    courseid: historyId,
    issued: { 3: afternoon(15), 5: afternoon(15) },
  },
  {
    id: 4,
    name: 'Kitchen chemist',
    description: 'Completed Chemistry in the Kitchen with a final project of more than 80 points.',
    image: 'badge-flask.svg',
    ...amara,
    courseid: chemistryId,
    issued: { 3: afternoon(70) },
  },
  {
    id: 5,
    name: 'Helping hand',
    description: 'Showed new students around during their first week.',
    image: 'badge-star.svg',
    ...office,
    issued: { 3: afternoon(110), 4: afternoon(400), 5: afternoon(110) },
  },
]

/**
 * The badge's id is part of the area: badge 3 has its image in `/1/badges/badgeimage/3`. `image`
 * is both the file's name and the asset it is read from.
 */
export const badgeImage = ({ id, image }: Badge): StoredFile => ({
  area: siteArea(`badges/badgeimage/${id}`),
  path: '/',
  name: image,
  source: { asset: image },
  timemodified: day(-400),
})
