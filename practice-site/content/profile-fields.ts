/** The site's custom profile fields, one of each type. Users keep their values by `shortname`. */
export const profileFields = [
  {
    datatype: 'menu',
    shortname: 'house',
    name: 'House',
    param1: 'Rowan\nBirch\nHazel',
    required: 1,
  },
  { datatype: 'text', shortname: 'school', name: 'Last school', param2: '60' },
  { datatype: 'datetime', shortname: 'birthday', name: 'Birthday', param1: '1940', param2: '2015' },
  { datatype: 'textarea', shortname: 'goals', name: 'What I want to learn' },
  { datatype: 'checkbox', shortname: 'library', name: 'I want a library card', defaultdata: '1' },
  // The office fills this one in.
  { datatype: 'text', shortname: 'locker', name: 'Locker', signup: 0, locked: 1 },
].map((field, index) => ({
  id: index + 1,
  required: 0,
  locked: 0,
  signup: 1,
  defaultdata: null,
  param1: null,
  param2: null,
  param3: null,
  categoryid: 1,
  categoryname: 'At our college',
  ...field,
}))
